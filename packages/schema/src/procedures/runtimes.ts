import type { RuntimeHarness } from "../events/runtimes.ts";
import { NoInput, query } from "./procedure.ts";

/** A machine of the caller that takes runs. It is online under 30 s after `lastSeenAt`. */
export interface RuntimeRow {
  runtimeId: string;
  name: string;
  accepting: boolean;
  lastSeenAt: string | null;
  /** "owner/name" of the checkouts it has. */
  repositories: string[];
  harnesses: RuntimeHarness[];
}

export const runtimeProcedures = {
  "runtimes.mine": query(NoInput).answers<RuntimeRow[]>(),
};
