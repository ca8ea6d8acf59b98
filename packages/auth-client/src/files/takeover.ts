import { closeSync, openSync, rmSync, statSync } from "node:fs";
import { errorCode } from "./error-code.ts";

/** A guard older than this was left behind by a process that died. */
const GUARD_STALE_MS = 15_000;

/**
 * Removes a lock that its holder left behind. Two waiters may find the same stale lock: only the one
 * that holds the guard may remove it, after looking once more, so nobody removes a lock made anew.
 */
export function removeStaleLock(lock: string, isStale: () => boolean, now: number): void {
  const guard = `${lock}.takeover`;
  if (!makeGuard(guard, now)) return;
  try {
    if (isStale()) rmSync(lock, { recursive: true, force: true });
  } finally {
    rmSync(guard, { force: true });
  }
}

function makeGuard(guard: string, now: number): boolean {
  try {
    closeSync(openSync(guard, "wx", 0o600));
    return true;
  } catch (error) {
    if (errorCode(error) !== "EEXIST") throw error;
  }
  const madeAt = statSync(guard, { throwIfNoEntry: false })?.mtimeMs;
  if (madeAt !== undefined && now - madeAt > GUARD_STALE_MS) rmSync(guard, { force: true });
  return false;
}
