import { AsyncLocalStorage } from "node:async_hooks";

/** Set by the daemon on an answer that it gave from its last answer in place of the store. */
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
