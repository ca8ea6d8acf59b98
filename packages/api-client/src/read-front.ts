import { AsyncLocalStorage } from "node:async_hooks";

/**
 * Marks an answer that a daemon repeats from memory instead of asking the store. This release's daemon
 * always asks the store.
 */
export const READ_FRONT_HEADER = "x-quillmere-read";

export interface ReadFront {
  ageMs: number;
  /** Known to be out of date. */
  stale: boolean;
}

/** "last; age=1234; stale" */
export function parseReadFrontHeader(value: string): ReadFront | undefined {
  const age = /(?:^|;\s*)age=(\d+)/.exec(value)?.[1];
  return age === undefined ? undefined : { ageMs: Number(age), stale: /;\s*stale/.test(value) };
}

/** How old the newest answer was that a piece of work got over the Local socket. */
export const readAgeScope = new AsyncLocalStorage<{ read?: ReadFront }>();
