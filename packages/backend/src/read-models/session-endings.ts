import { type FoldedSession, isNative } from "./folded-session.ts";
import { latestRun } from "./run-facts.ts";

export interface Ending {
  at: string;
  reason: string | null;
  detail?: string;
}

/**
 * The session's own ending, unless its agent was at work again later. `heardAt` is when the machine
 * of a captured session last reported it; one of ours goes on with another run only.
 */
export function sessionEnding(state: FoldedSession, heardAt?: string): Ending | undefined {
  const { ended, endArrival = 0, startArrival = 0, lifeAt } = state;
  // Its clock may have been set back since then.
  if (isNative(state) && startArrival > endArrival) return undefined;
  const signs = isNative(state) ? [lifeAt] : [lifeAt, heardAt];
  const isOver = signs.some((at) => at !== undefined && ended && at > ended.at);
  return ended && !isOver ? { at: ended.at, reason: ended.value } : undefined;
}

/** As lists tell it, the end of a session's last run counts too. Only another run undoes that. */
export function lastEnding(state: FoldedSession, heardAt?: string): Ending | undefined {
  const ofSession = sessionEnding(state, heardAt);
  const run = isNative(state) ? latestRun(state)?.ended : undefined;
  if (!run || run.value.reason === "session_ended") return ofSession;
  return ofSession && ofSession.at >= run.at ? ofSession : { at: run.at, ...run.value };
}
