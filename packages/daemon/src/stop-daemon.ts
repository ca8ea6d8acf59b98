import { setTimeout as sleep } from "node:timers/promises";
import { LOCAL_API_URL, localPaths, localToken } from "@quillmere/api-client/local-device.ts";
import { socketFetch } from "@quillmere/api-client/socket-fetch.ts";
import type { Environment } from "@quillmere/auth-client/environment.ts";
import { DaemonLock, daemonLockPath } from "./lock.ts";

/** The daemon finishes what it has under way for some seconds. */
const STOP_MS = 30_000;
const PAUSE_MS = 50;

/** Asks the running daemon to end, and comes back when it has. One that just starts hears it later. */
export async function stopDaemon(env: Environment): Promise<void> {
  const tooLate = AbortSignal.timeout(STOP_MS);
  let hasHeard = false;
  while (!tooLate.aborted) {
    if (!hasHeard) hasHeard = await ask(env, tooLate);
    const lock = DaemonLock.take(daemonLockPath(env));
    lock?.release();
    if (lock) return;
    await sleep(PAUSE_MS);
  }
  throw new Error("The running copy of Quillmere Local could not be stopped.");
}

/** Whether it answered. It holds its lock before its socket is there. */
function ask(env: Environment, signal: AbortSignal): Promise<boolean> {
  const headers = { authorization: `Bearer ${localToken(env)}` };
  const request = { method: "POST", headers, signal };
  return socketFetch(localPaths(env).socket)(`${LOCAL_API_URL}/local/daemon/stop`, request).then(
    () => true,
    () => false,
  );
}
