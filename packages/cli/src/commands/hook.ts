import { setTimeout as sleep } from "node:timers/promises";
import { readEnabledRoots } from "@quillmere/api-client/enabled-repositories.ts";
import { LOCAL_API_URL, localPaths, localToken } from "@quillmere/api-client/local-device.ts";
import { socketFetch } from "@quillmere/api-client/socket-fetch.ts";
import { countFailure } from "@quillmere/api-client/usage/counts.ts";
import type { Environment } from "@quillmere/auth-client/environment.ts";
import { errorCode } from "@quillmere/auth-client/files/error-code.ts";
import { type HookAnswer, HookPost } from "@quillmere/capture/hook-post.ts";
import { startDaemon } from "@quillmere/daemon/ensure-daemon.ts";
import type { Command, Surroundings } from "../command.ts";
import { agentProcess } from "../hook/agent-process.ts";
import { ownCommand } from "../own-command.ts";

/** For everything together: an agent waits for its hooks. */
const LIMIT_MS = 800;
const NO_DAEMON = new Set(["ENOENT", "ECONNREFUSED"]);

/**
 * Tells the daemon what an agent does, and prints what the agent should hear. A hook must never stop
 * an agent: whatever goes wrong, it prints nothing and ends well.
 */
export const hook: Command = async (surroundings) => {
  const { env } = surroundings;
  const talk = talkToDaemon(surroundings).catch((error: unknown) => {
    if (!NO_DAEMON.has(errorCode(error) ?? "")) countFailure("hook", { env });
    // An agent keeps its hooks after the person turned everything off.
    else if (readEnabledRoots(env).length > 0) startDaemon(env, ownCommand());
  });
  await Promise.race([talk, sleep(LIMIT_MS)]);
};

async function talkToDaemon({
  args,
  env,
  platform,
  print,
  readInput,
}: Surroundings): Promise<void> {
  const event: unknown = JSON.parse(await readInput());
  // Cursor runs the hooks of Claude Code, too, with events of its own.
  if (Object.hasOwn(Object(event), "cursor_version")) return;
  // The record leaves out the inputs and answers of tools: they are no business of a hook.
  const told = HookPost.parse({ harness: args[0], pid: agentProcess(platform), event });
  const answer: HookAnswer | undefined = await post("hook", told, env);
  if (!answer?.print) return;
  print(JSON.stringify(answer.print));
  // Only what was printed has been delivered: the agent may have gone.
  if (answer.handed && !process.stdout.errored) await post("handed", answer.handed, env);
}

async function post<Result>(
  action: string,
  body: object,
  env: Environment,
): Promise<Result | undefined> {
  const response = await socketFetch(localPaths(env).socket)(
    `${LOCAL_API_URL}/local/capture/${action}`,
    {
      method: "POST",
      headers: {
        authorization: `Bearer ${localToken(env)}`,
        "content-type": "application/json",
      },
      body: JSON.stringify(body),
    },
  );
  const { result } = await response.json();
  return result;
}
