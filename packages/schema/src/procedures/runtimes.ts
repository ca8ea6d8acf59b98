import type { RuntimeHarness } from "../events/runtimes.ts";
import { NoInput, query } from "./procedure.ts";

/** A machine checks in every few seconds; after this long without a word it is offline. */
const ONLINE_MS = 30_000;

/** A machine of the caller that takes runs. */
export interface RuntimeRow {
  runtimeId: string;
  name: string;
  accepting: boolean;
  lastSeenAt: string | null;
  /** "owner/name" of the checkouts it has. */
  repositories: string[];
  harnesses: RuntimeHarness[];
}

export function isOnline({ lastSeenAt }: Pick<RuntimeRow, "lastSeenAt">, now: number): boolean {
  return now - Date.parse(lastSeenAt ?? "") < ONLINE_MS;
}

export const runtimeProcedures = {
  "runtimes.mine": query(NoInput).answers<RuntimeRow[]>(),
};
