import type { SessionState } from "../read-models/session-state.ts";

/**
 * A run was asked for, and no machine has started or declined it yet. What arrived later is later:
 * the clocks of machines differ.
 */
export function requestWaits({ request, declined, startArrival = 0 }: SessionState): boolean {
  if (!request || declined.includes(request.value.requestId)) return false;
  return request.value.arrival > startArrival;
}
