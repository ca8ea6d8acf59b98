import type { Pace } from "./live-read.ts";

/** Whatever else an answer depends on, such as the day, shows within this time. */
const LONGEST_REST_MS = 5 * 60_000;

const listeners = new Set<() => void>();
/** Undefined while something changes in the workspace, and while nobody knows. */
let restingSince: number | undefined;

/** The window's host tells whether anything changes in the workspace on show. */
export function noteRest(isResting: boolean, now = Date.now): void {
  restingSince = isResting ? now() : undefined;
  for (const listener of [...listeners]) listener();
}

/** Answers what ends it. */
export function onRest(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/**
 * The pace of what comes out of the workspace's store alone. Once it was read at rest, it is read
 * again when something changes there: at once, if the pace allows it.
 */
export function restful<Value>(pace: number | Pace<Value>): Pace<Value> {
  return (reading, attention) => {
    const waitMs = typeof pace === "number" ? pace : pace(reading, attention);
    const { askedAt = -Infinity, error } = reading;
    const isKnown = restingSince !== undefined && askedAt >= restingSince && error === undefined;
    return waitMs !== undefined && isKnown ? Math.max(waitMs, LONGEST_REST_MS) : waitMs;
  };
}
