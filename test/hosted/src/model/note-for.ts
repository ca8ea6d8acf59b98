import type { ScriptedAnswer } from "./scripted-model.ts";

interface Line {
  message?: number;
  by?: string;
  text?: string;
}

/** The note that a diligent model would write: the agent's last words are what came of a session. */
export function noteFor(request: unknown): ScriptedAnswer | undefined {
  const { messages, input } = Object(request);
  const lines = linesOf(String(Object((messages ?? input)?.[0]).content));
  const last = lines.findLast(({ by }) => by === "agent");
  const first = lines.find(({ by }) => by === "person");
  if (!last?.text || !last.message) return undefined;
  const outcome = { text: last.text.slice(0, 200), messages: [last.message] };
  const goal = first?.text && { text: first.text.slice(0, 200), messages: [first.message] };
  const nothing = { label: null, decisions: [], openQuestions: [], deadEnds: [] };
  const notes = [{ ...outcome, type: "Outcome" }, ...(goal ? [{ ...goal, type: "Fact" }] : [])];
  const note = { ...nothing, goal: goal || null, outcome, update: outcome.text, notes };
  return { text: [JSON.stringify(note)] };
}

function linesOf(content: string): Line[] {
  try {
    return content.split("\n").map((line) => JSON.parse(line));
  } catch {
    return [];
  }
}
