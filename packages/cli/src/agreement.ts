import { createInterface } from "node:readline/promises";

/** Asks the person at the terminal. Nobody else can agree for them. */
export async function isAgreed(question: string, isTerminal: boolean): Promise<boolean> {
  if (!isTerminal) throw new Error("It was not done: only a person at a terminal can agree to it.");
  return /^y(?:es)?$/i.test((await askedLine(`${question} [y/N] `)).trim());
}

/** The line that a person types at the terminal. */
export async function askedLine(question: string): Promise<string> {
  const terminal = createInterface(process.stdin, process.stdout);
  const line = await terminal.question(question);
  terminal.close();
  return line;
}
