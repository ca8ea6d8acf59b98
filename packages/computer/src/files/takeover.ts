import { readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { threadId } from "node:worker_threads";
import { isRunning } from "../is-running.ts";
import { renameOver } from "./atomic-replace.ts";
import { errorCode } from "./error-code.ts";

/** A guard older than this was left behind, whoever its holder was. */
const GUARD_STALE_MS = 15_000;

/**
 * Removes a lock that its holder left behind. Two waiters may find the same stale lock: only the one
 * that holds the guard may remove it, after looking once more, so nobody removes a lock made anew.
 */
export function removeStaleLock(lock: string, isStale: () => boolean, now: number): void {
  const guard = `${lock}.takeover`;
  if (!makeGuard(guard, now)) return;
  try {
    if (isStale()) dropLock(lock);
  } finally {
    rmSync(guard, { force: true });
  }
}

/** A name that nobody else uses now. What a killed process left there is in nobody's way. */
export const besideLock = (lock: string) => `${lock}.${process.pid}-${threadId}`;

/** In one step: one that lost its holder's name only would keep everybody out. */
export function dropLock(lock: string): void {
  const dropped = besideLock(lock);
  rmSync(dropped, { recursive: true, force: true });
  try {
    renameOver(lock, dropped);
  } catch (error) {
    if (errorCode(error) !== "ENOENT") throw error;
  }
  rmSync(dropped, { recursive: true, force: true });
}

function makeGuard(guard: string, now: number): boolean {
  try {
    writeFileSync(guard, String(process.pid), { flag: "wx", mode: 0o600 });
    return true;
  } catch (error) {
    const code = errorCode(error);
    // What Windows answers while the guard is being removed.
    if (process.platform === "win32" && code === "EPERM") return false;
    if (code !== "EEXIST") throw error;
  }
  const madeAt = statSync(guard, { throwIfNoEntry: false })?.mtimeMs;
  const holder = holderIn(guard);
  const isLeft = holder !== undefined && !isRunning(holder);
  if (isLeft || (madeAt !== undefined && now - madeAt > GUARD_STALE_MS)) {
    rmSync(guard, { force: true });
  }
  return false;
}

/** The process that a file names, if it names one. */
export function holderIn(file: string): number | undefined {
  try {
    const pid = Number(readFileSync(file, "utf8"));
    return Number.isInteger(pid) && pid > 0 ? pid : undefined;
  } catch {
    return undefined;
  }
}
