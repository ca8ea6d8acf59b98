import {
  existsSync,
  mkdirSync,
  readdirSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { isRunning } from "../is-running.ts";
import { renameOver } from "./atomic-replace.ts";
import { errorCode } from "./error-code.ts";
import { besideLock, dropLock, holderIn, removeStaleLock } from "./takeover.ts";

/** A lock older than this is taken over, whatever its holder does. A live holder keeps it young. */
const STALE_LOCK_MS = 120_000;

const TOUCH_EVERY_MS = 30_000;

/** What a folder that is moved to the place of another one meets. */
const TAKEN: ReadonlySet<string> = new Set(["EEXIST", "ENOTEMPTY"]);

/** Lets go of the lock, if it is still one's own. */
export interface ReleaseLock {
  (): void;
  /** False once another process took over, as it may after a long sleep of the computer. */
  isHeld(): boolean;
}

/**
 * Takes a lock for work that may last: a folder that names its holder. When the holder dies, the
 * next one takes over at once. Answers nothing while somebody else holds it.
 */
export function takeLockFolder(
  lock: string,
  now: () => number = Date.now,
): ReleaseLock | undefined {
  mkdirSync(dirname(lock), { recursive: true, mode: 0o700 });
  if (makeLock(lock)) return hold(lock, now);
  const isStale = () => isAbandoned(lock, now());
  if (!isStale()) return undefined;
  removeStaleLock(lock, isStale, now());
  return makeLock(lock) ? hold(lock, now) : undefined;
}

/** Waits for the lock without blocking the thread; gives up after the attempts. */
export async function waitForLockFolder(
  lock: string,
  { attempts, pauseMs, now = Date.now }: { attempts: number; pauseMs: number; now?: () => number },
): Promise<ReleaseLock | undefined> {
  for (let attempt = 1; ; attempt += 1) {
    const release = takeLockFolder(lock, now);
    if (release || attempt >= attempts) return release;
    await sleep(pauseMs);
  }
}

/**
 * Frees the locks in a folder that an earlier thread of this process held when it died: the process lives on, so
 * they would count for long. Only for whoever takes locks there alone in this process.
 */
export function freeLocksOfDeadThread(folder: string): void {
  if (!existsSync(folder)) return;
  for (const name of readdirSync(folder)) {
    const lock = join(folder, name);
    if (holderIn(join(lock, "pid")) === process.pid) dropLock(lock);
  }
}

/** In one step: whoever is killed on the way leaves no lock of an unknown holder. */
function makeLock(lock: string): boolean {
  if (existsSync(lock)) return false;
  const made = besideLock(lock);
  try {
    mkdirSync(made, { recursive: true, mode: 0o700 });
    writeFileSync(join(made, "pid"), String(process.pid), { mode: 0o600 });
    renameOver(made, lock);
    return true;
  } catch (error) {
    rmSync(made, { recursive: true, force: true });
    if (TAKEN.has(errorCode(error) ?? "") || existsSync(lock)) return false;
    throw error;
  }
}

function hold(lock: string, now: () => number): ReleaseLock {
  const mark = markOf(lock);
  const isHeld = () => mark !== undefined && markOf(lock) === mark;
  const keepYoung = setInterval(() => {
    try {
      if (isHeld()) utimesSync(lock, now() / 1_000, now() / 1_000);
    } catch {
      // Taken over in this very moment, or the disk is gone.
    }
  }, TOUCH_EVERY_MS);
  keepYoung.unref();
  const release = () => {
    clearInterval(keepYoung);
    if (isHeld()) dropLock(lock);
  };
  return Object.assign(release, { isHeld });
}

/** Tells a lock from one made later by another holder, also within one process. */
function markOf(lock: string): string | undefined {
  const pid = statSync(join(lock, "pid"), { bigint: true, throwIfNoEntry: false });
  return pid && `${pid.ino}-${pid.mtimeNs}`;
}

function isAbandoned(lock: string, now: number): boolean {
  const touchedAt = statSync(lock, { throwIfNoEntry: false })?.mtimeMs;
  if (touchedAt === undefined) return false;
  const holder = holderIn(join(lock, "pid"));
  return (holder !== undefined && !isRunning(holder)) || now - touchedAt > STALE_LOCK_MS;
}
