import { readEnabledRoots } from "@quillmere/api-client/enabled-repositories.ts";
import { countFailure } from "@quillmere/api-client/usage/counts.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { errorCode } from "@quillmere/computer/files/error-code.ts";
import { startDaemon } from "@quillmere/daemon/ensure-daemon.ts";
import { ownCommand } from "../own-command.ts";

const NO_DAEMON = new Set(["ENOENT", "ECONNREFUSED"]);

/** Counts a hook that failed. One that reached no daemon starts it for the next instead. */
export function takeFailure(error: unknown, env: Environment): void {
  if (!NO_DAEMON.has(errorCode(error) ?? "")) countFailure("hook", { env });
  // An agent keeps its hooks after the person turned everything off.
  else if (readEnabledRoots(env).length > 0) startDaemon(env, ownCommand());
}
