import type { FoldedSession } from "../read-models/folded-session.ts";

/**
 * A run was asked for, and no machine has started or declined it yet. What arrived later is later:
 * the clocks of machines differ.
 */
export function requestWaits(state: FoldedSession): boolean {
  const { created, request, declined, startArrival = 0 } = state;
  // A teammate's shared session tells of a request to another machine.
  if (!request || created?.throughGit || declined.includes(request.value.requestId)) return false;
  return request.value.arrival > startArrival;
}
