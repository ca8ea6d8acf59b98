import { setTimeout as sleep } from "node:timers/promises";
import { repositoryBackend } from "@quillmere/api-client/backend-choice.ts";
import { workspaceRouteFor } from "@quillmere/api-client/hosted-api.ts";
import { routeHeader, WorkspaceUnchosenError } from "@quillmere/api-client/workspace-route.ts";
import type { CaptureLog } from "@quillmere/capture/capture-log.ts";
import { CaptureRoutes } from "@quillmere/capture/routes.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { asTeamsAllow } from "@quillmere/daemon/team/team-logs.ts";
import { asked, openHosted } from "./hosted/hosted-calls.ts";
import { openLocal } from "./local-calls.ts";

/** The service may be asked who the person is. */
const WAIT_MS = 10_000;
const PAUSE_MS = 100;

/**
 * The logs that a repository's work goes to. Comes back when they can be written, and says at once
 * why the service takes nothing.
 */
export async function repositoryLogs(root: string, env: Environment): Promise<CaptureLog[]> {
  const { kind } = repositoryBackend(env, root, { rootOf: () => root });
  if (kind === "local") await openLocal(env);
  else await askHosted(root, env);
  const routes = new CaptureRoutes({ env });
  for (let waitedMs = 0; waitedMs < WAIT_MS; waitedMs += PAUSE_MS) {
    const logs = await routes.logsOf(root);
    if (logs.length > 0) return asTeamsAllow(logs, env);
    await sleep(PAUSE_MS);
  }
  throw new Error(`The workspace of ${root} could not be reached, or it has none yet.`);
}

async function askHosted(root: string, env: Environment): Promise<void> {
  const { client } = openHosted(env);
  const route = workspaceRouteFor(env, root, () => root);
  if (route.kind === "unchosen") throw new WorkspaceUnchosenError(route);
  await asked(client(routeHeader(route)).query("principals.me"));
}
