import type { AgentQuestionAnswers } from "@quillmere/schema/events/runs.ts";
import { answerText, type Question } from "../fold/plans-and-questions.ts";

/** What a person has chosen and typed for one question. */
export interface Reply {
  picked: readonly string[];
  typed: string;
}

export const NO_REPLY: Reply = { picked: [], typed: "" };

/** Both ways in which an answer may be sent. */
export interface Answer {
  /** As a message to the agent. */
  text: string;
  /** As the answer to the request that carried the questions. */
  answers: AgentQuestionAnswers;
}

/** A click on an option answers it at once. */
export function isOneClick(questions: readonly Question[]): boolean {
  return questions.length === 1 && !questions[0]?.multiSelect;
}

/** The reply after a press on an option: several may be chosen, or one takes the place of another. */
export function withPick(reply: Reply, { multiSelect }: Question, label: string): Reply {
  if (!multiSelect) return { ...reply, picked: [label] };
  const others = reply.picked.filter((picked) => picked !== label);
  const isPicked = others.length < reply.picked.length;
  return { ...reply, picked: isPicked ? others : [...others, label] };
}

/** The answer to all questions; undefined while one of them has none. Own words win over options. */
export function answerOf(
  questions: readonly Question[],
  replies: readonly (Reply | undefined)[],
): Answer | undefined {
  const given = questions.map((question, place) => {
    const { picked, typed } = replies[place] ?? NO_REPLY;
    const own = typed.trim();
    return {
      question,
      answer: own || picked.join(", "),
      text: own || answerText(question, picked),
    };
  });
  if (given.some(({ answer }) => answer === "")) return undefined;
  return {
    text: given.map(({ text }) => text).join("\n"),
    answers: Object.fromEntries(given.map(({ question, answer }) => [question.question, answer])),
  };
}
