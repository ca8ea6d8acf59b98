import { setTimeout as sleep } from "node:timers/promises";
import { LOCAL_API_URL, localPaths, localToken } from "@quillmere/api-client/local-device.ts";
import { socketFetch } from "@quillmere/api-client/socket-fetch.ts";
import type { Environment } from "@quillmere/auth-client/environment.ts";
import { DaemonLock, daemonLockPath } from "./lock.ts";

/** The daemon finishes what it has under way for some seconds. */
const STOP_MS = 15_000;
const PAUSE_MS = 50;

/** Asks the running daemon to end, and comes back when it has. */
export async function stopDaemon(env: Environment): Promise<void> {
  const ask = socketFetch(localPaths(env).socket);
  await ask(`${LOCAL_API_URL}/local/daemon/stop`, {
    method: "POST",
    headers: { authorization: `Bearer ${localToken(env)}` },
    signal: AbortSignal.timeout(STOP_MS),
  });
  const tooLate = AbortSignal.timeout(STOP_MS);
  while (!tooLate.aborted) {
    const lock = DaemonLock.take(daemonLockPath(env));
    lock?.release();
    if (lock) return;
    await sleep(PAUSE_MS);
  }
  throw new Error("The running copy of Quillmere Local could not be stopped.");
}
