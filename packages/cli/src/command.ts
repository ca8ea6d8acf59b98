import type { Environment } from "@quillmere/computer/environment.ts";

/** What a command is given. Nothing in it reaches further than the process. */
export interface Surroundings {
  env: Environment;
  /** The folder that the command was started in. */
  cwd: string;
  /** The words after the verb, without a final "--json". */
  args: string[];
  /** The answer is for a program. */
  json: boolean;
  /** Whether a person sits at the other end. */
  isTerminal: boolean;
  platform: NodeJS.Platform;
  now(): number;
  /** A line of the answer, on standard output. */
  print(line: string): void;
  /** A remark that is no part of the answer, on standard error. */
  note(line: string): void;
  /** Everything on standard input. */
  readInput(): Promise<string>;
}

/** Settles when the command has done its work. What it throws, the person reads. */
export type Command = (surroundings: Surroundings) => Promise<void>;

/** Gives the one answer of a command: to a program as JSON, to a person as sentences. */
export function answer(
  { json, print }: Pick<Surroundings, "json" | "print">,
  value: Readonly<Record<string, unknown>>,
  sentences: readonly string[],
): void {
  if (json) print(JSON.stringify({ v: 1, ...value }));
  else for (const sentence of sentences) print(sentence);
}
