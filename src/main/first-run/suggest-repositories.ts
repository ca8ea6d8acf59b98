import { existsSync } from "node:fs";
import path from "node:path";
import { type Environment, homeFolder } from "@quillmere/computer/environment.ts";
import { realPath } from "@quillmere/computer/files/path-within.ts";
import type { SuggestedRepository } from "@quillmere/schema/bridge/repositories.ts";
import { gitAnswer } from "../repositories/git-answer.ts";
import { inspectRepository } from "../repositories/inspect-repository.ts";
import { joinedWork, workedFolders } from "./session-folders.ts";

/** A long history must not hold first run up. */
const MAX_FOLDERS = 60;
const MAX_SUGGESTIONS = 8;

/** The repositories that the person's agents worked in lately, the latest first. */
export async function suggestRepositories(
  env: Environment,
  now: () => number = Date.now,
): Promise<SuggestedRepository[]> {
  const worked = [...(await workedFolders(homeFolder(env), now()))]
    .sort(([, one], [, other]) => other.lastUsedAt - one.lastUsedAt)
    .slice(0, MAX_FOLDERS);
  const suggested = new Map<string, SuggestedRepository>();
  for (const [folder, work] of worked) {
    if (!existsSync(folder)) continue;
    const repository = await inspectRepository(folder, env);
    if (repository.error !== null) continue;
    const root = await mainCheckout(repository.path, env);
    const known = suggested.get(root);
    const main =
      known ?? (root === repository.path ? repository : await inspectRepository(root, env));
    if (main.error !== null) continue;
    suggested.set(root, { ...main, ...(known ? joinedWork(known, work) : work) });
  }
  return [...suggested.values()]
    .sort((one, other) => other.lastUsedAt - one.lastUsedAt)
    .slice(0, MAX_SUGGESTIONS);
}

/** A repository's worktrees count as one with it. */
async function mainCheckout(folder: string, env: Environment): Promise<string> {
  const question = ["rev-parse", "--path-format=absolute", "--git-common-dir"];
  const gitFolder = await gitAnswer(folder, question, { env, timeoutMs: 5_000 });
  return gitFolder.endsWith("/.git") ? realPath(path.dirname(gitFolder)) : folder;
}
