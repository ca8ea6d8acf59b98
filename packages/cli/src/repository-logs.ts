import { setTimeout as sleep } from "node:timers/promises";
import { repositoryBackend } from "@quillmere/api-client/backend-choice.ts";
import type { Environment } from "@quillmere/auth-client/environment.ts";
import type { CaptureLog } from "@quillmere/capture/capture-log.ts";
import { CaptureRoutes } from "@quillmere/capture/routes.ts";
import { openHosted } from "./hosted/hosted-calls.ts";
import { openLocal } from "./local-calls.ts";

/** The service may be asked who the person is. */
const WAIT_MS = 10_000;
const PAUSE_MS = 100;

/** The logs that a repository's work goes to. Comes back when they can be written. */
export async function repositoryLogs(root: string, env: Environment): Promise<CaptureLog[]> {
  const { kind } = repositoryBackend(env, root, { rootOf: () => root });
  if (kind === "local") await openLocal(env);
  else openHosted(env);
  const routes = new CaptureRoutes({ env });
  for (let waitedMs = 0; waitedMs < WAIT_MS; waitedMs += PAUSE_MS) {
    const logs = await routes.logsOf(root);
    if (logs.length > 0) return logs;
    await sleep(PAUSE_MS);
  }
  throw new Error(`The workspace of ${root} could not be reached, or it has none yet.`);
}
