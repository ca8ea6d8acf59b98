import { setTimeout as sleep } from "node:timers/promises";
import { postToDaemon } from "@quillmere/api-client/ask-daemon.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { DaemonLock } from "./lock.ts";

/** The daemon finishes what it has under way for some seconds. */
const STOP_MS = 30_000;
const PAUSE_MS = 50;

/**
 * Asks the running daemon to end, and comes back when it has. One that just starts hears it later, as
 * does one that took the lock in the moment in which the first let go of it.
 */
export async function stopDaemon(env: Environment): Promise<void> {
  const tooLate = AbortSignal.timeout(STOP_MS);
  while (!tooLate.aborted) {
    // It holds its lock before its socket is there, and still when that is gone.
    await postToDaemon("daemon/stop", {}, { env, signal: tooLate }).catch(() => undefined);
    if (DaemonLock.isFree(env)) return;
    await sleep(PAUSE_MS);
  }
  throw new Error("The running copy of Quillmere Local could not be stopped.");
}
