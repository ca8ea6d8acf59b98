import type { Workplace } from "./tools.ts";

/** What the scripted agent is given, whatever it plays. */
export interface Setup extends Workplace {
  home: string;
  /** Its arguments. */
  args: readonly string[];
  /** Where scripts lie, the first folder first. */
  scripts: readonly string[];
  /** Between two steps, in ms. */
  stepMs: number;
  print(line: string): void;
}

/** How the scripted agent is talked to, in the protocol of the agent that it plays. */
export interface Front {
  take(line: string): void;
  /** Nobody talks to it any more. */
  leave(): void;
}
