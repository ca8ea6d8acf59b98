import { type Json, textOf } from "./json.ts";

/** One of the agent's to-dos. Deleted ones stay, since new ones go on counting behind them. */
export interface Task {
  content: string;
  status: string;
}

/**
 * Newer versions of Claude Code write their to-dos one by one, numbered from 1; a window reads whole
 * lists. Nothing for a call that changes none of them.
 */
export function tasksAfter(tasks: readonly Task[], name: string, input: Json): Task[] | undefined {
  const content = textOf(input.subject);
  const status = textOf(input.status);
  if (name === "TaskCreate" && content) return [...tasks, { content, status: "pending" }];
  const index = Number(input.taskId) - 1;
  const known = tasks[index];
  if (name !== "TaskUpdate" || !known) return undefined;
  const task = { content: content ?? known.content, status: status ?? known.status };
  return tasks.toSpliced(index, 1, task);
}

export function todosOf(tasks: readonly Task[]): Json {
  return { todos: tasks.filter(({ status }) => status !== "deleted") };
}
