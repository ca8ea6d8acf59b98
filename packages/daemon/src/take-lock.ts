import { setTimeout as sleep } from "node:timers/promises";
import type { Environment } from "@quillmere/computer/environment.ts";
import { daemonAnswers, PATIENT_PROBE_MS } from "./ensure-daemon.ts";
import { DaemonLock, daemonLockPath } from "./lock.ts";
import { endStuckCopy, readRunningCopy, seemsStuck } from "./running-copy.ts";

/** How long a stuck copy may take to let go of the lock. */
const TAKE_OVER_MS = 10_000;
const PAUSE_MS = 50;

export interface TakeLockOptions {
  env: Environment;
  now?: () => number;
  platform?: NodeJS.Platform;
}

/** The lock, also from a copy that is stuck. Nothing while another copy works. */
export async function takeLock({
  env,
  now = Date.now,
  platform = process.platform,
}: TakeLockOptions): Promise<DaemonLock | undefined> {
  const path = daemonLockPath(env);
  const lock = DaemonLock.take(path);
  const running = lock ? undefined : readRunningCopy(env);
  if (lock || !running || !seemsStuck(running, now())) return lock;
  if (await daemonAnswers(env, PATIENT_PROBE_MS)) return undefined;
  await endStuckCopy(running, platform);
  const tooLate = AbortSignal.timeout(TAKE_OVER_MS);
  while (!tooLate.aborted) {
    const freed = DaemonLock.take(path);
    // Somebody else may have been faster.
    if (freed || (await daemonAnswers(env))) return freed;
    await sleep(PAUSE_MS);
  }
  throw new Error("The running copy of Quillmere Local does not answer and could not be ended.");
}
