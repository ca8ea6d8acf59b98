import { latestRun } from "../read-models/run-facts.ts";
import type { SessionState } from "../read-models/session-state.ts";

/** A run was asked for, and no machine has started or declined it yet. */
export function requestWaits(state: SessionState): boolean {
  if (!state.request) return false;
  const startedAt = latestRun(state)?.started?.at ?? "";
  return startedAt < state.request.at && !state.declined.includes(state.request.value.requestId);
}
