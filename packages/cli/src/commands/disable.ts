import {
  changeEnabledRepositories,
  readEnabledRoots,
} from "@quillmere/api-client/enabled-repositories.ts";
import { removeClaudeHooks } from "@quillmere/capture/claude-settings.ts";
import { daemonAnswers } from "@quillmere/daemon/ensure-daemon.ts";
import { stopDaemon } from "@quillmere/daemon/stop-daemon.ts";
import { readArguments } from "../arguments.ts";
import type { Command, Surroundings } from "../command.ts";
import { withdrawConsent } from "../enable/consent.ts";
import { removeLoginItem } from "../enable/login-item.ts";

/** Turns saving off, for one repository or for the whole computer. What was saved stays. */
export const disable: Command = async (surroundings) => {
  const { env, args, platform, print } = surroundings;
  const { settings } = readArguments(args, { verb: "disable", settings: ["repository"] });
  const { repository } = settings;
  if (repository !== undefined) {
    if (!readEnabledRoots(env).includes(repository)) {
      throw new Error(`${repository} is not on this computer's list.`);
    }
    await disableRepository(repository, surroundings);
    print(`Sessions in ${repository} are not saved any more. What was saved stays.`);
    return;
  }
  for (const root of readEnabledRoots(env)) await disableRepository(root, surroundings);
  await removeLoginItem(env, platform);
  if (await daemonAnswers(env)) await stopDaemon(env);
  print("Quillmere saves nothing on this computer any more. What was saved stays.");
};

async function disableRepository(root: string, { env, now, print }: Surroundings): Promise<void> {
  changeEnabledRepositories(env, (list) => list.filter((one) => one.root !== root));
  const hooks = removeClaudeHooks(root);
  if (!hooks.ok) print(hooks.message);
  await withdrawConsent(root, env, now);
}
