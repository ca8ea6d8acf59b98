import { createInterface } from "node:readline/promises";

/** Asks the person at the terminal. Nobody else can agree for them. */
export async function isAgreed(question: string, isTerminal: boolean): Promise<boolean> {
  if (!isTerminal) throw new Error("It was not done: only a person at a terminal can agree to it.");
  const terminal = createInterface(process.stdin, process.stdout);
  const answer = await terminal.question(`${question} [y/N] `);
  terminal.close();
  return /^y(?:es)?$/i.test(answer.trim());
}
