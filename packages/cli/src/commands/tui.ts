import { createInterface } from "node:readline";
import { setTimeout as sleep } from "node:timers/promises";
import type { ApiClient } from "@quillmere/api-client/client.ts";
import { signInFailure } from "@quillmere/api-client/client-errors.ts";
import { noteToolUse } from "@quillmere/daemon/usage.ts";
import type { TailMessage, TailPageAnswer } from "@quillmere/schema/procedures/terminal.ts";
import { sentenceOf } from "@quillmere/schema/words.ts";
import { readArguments } from "../arguments.ts";
import type { Command } from "../command.ts";
import { conversation } from "../conversation.ts";
import { findSession } from "../find-session.ts";
import { openLocal } from "../local-calls.ts";

const LOOK_MS = 1_000;

/** Prints a session's conversation and follows it. A typed line goes to its agent. */
export const tui: Command = async ({ env, args, isTerminal, print }) => {
  const [id = ""] = readArguments(args, { verb: "tui", values: ["a session"] }).values;
  const local = await openLocal(env);
  const { workspace, sessionId, agent } = await findSession(id, local, env);
  const client = local.client(workspace);
  void noteToolUse("tui", env);

  const typed = createInterface(process.stdin).on("line", (text) => {
    if (!text.trim()) return;
    client
      .mutate("terminal.postMessage", { sessionId, text })
      .catch((error: unknown) => print(sentenceOf(error)));
  });
  const isOver = new Promise<void>((resolve) => {
    if (isTerminal) typed.once("close", resolve);
    process.once("SIGINT", resolve).once("SIGTERM", resolve);
    // Nobody reads any more.
    process.stdout.once("error", resolve);
  });
  let hasLeft = false;
  void isOver.then(() => {
    hasLeft = true;
  });
  for (let since: string | null = null; !hasLeft; ) {
    // A daemon that is away for a moment is waited for.
    const page: TailPageAnswer | undefined = await client
      .query("terminal.page", { sessionId, since })
      .catch((error) => {
        if (signInFailure(error) !== "network") throw error;
        return undefined;
      });
    const messages = page?.messages ?? [];
    const names = await namesOfOthers(messages, client).catch(() => undefined);
    const said = conversation(messages, { person: "You", names, agent });
    for (const line of said) print(line);
    since = page?.cursor ?? since;
    await Promise.race([isOver, sleep(LOOK_MS)]);
  }
};

/** What to call those who wrote the messages, by their ids. The reader is left out. */
async function namesOfOthers(
  messages: readonly TailMessage[],
  client: ApiClient,
): Promise<Record<string, string>> {
  const writers = new Set(messages.flatMap(({ actorPrincipalId }) => actorPrincipalId ?? []));
  if (writers.size === 0) return {};
  const { principalId, formerIds = [] } = await client.query("principals.me");
  for (const own of [principalId, ...formerIds]) writers.delete(own);
  return writers.size > 0 ? client.query("terminal.names", { ids: [...writers] }) : {};
}
