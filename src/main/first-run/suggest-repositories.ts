import { existsSync } from "node:fs";
import path from "node:path";
import { type Environment, homeFolder } from "@quillmere/auth-client/environment.ts";
import type {
  RepositoryChoice,
  SuggestedRepository,
} from "@quillmere/schema/bridge/repositories.ts";
import { runFile } from "../cli/run.ts";
import { joinedWork, workedFolders } from "./session-folders.ts";

/** A long history must not hold first run up. */
const MAX_FOLDERS = 60;
const MAX_SUGGESTIONS = 8;

export interface SuggestOptions {
  env: Environment;
  /** Tells a folder's repository; `error` says that it has none. */
  inspect: (folder: string) => Promise<RepositoryChoice>;
  now?: () => number;
}

/** The repositories that the person's agents worked in lately, the latest first. */
export async function suggestRepositories({
  env,
  inspect,
  now = Date.now,
}: SuggestOptions): Promise<SuggestedRepository[]> {
  const worked = [...(await workedFolders(homeFolder(env), now()))]
    .sort(([, one], [, other]) => other.lastUsedAt - one.lastUsedAt)
    .slice(0, MAX_FOLDERS);
  const suggested = new Map<string, SuggestedRepository>();
  for (const [folder, work] of worked) {
    if (!existsSync(folder)) continue;
    const repository = await inspect(folder);
    if (repository.error !== null) continue;
    const root = await mainCheckout(repository.path, env);
    const known = suggested.get(root);
    const main = known ?? (root === repository.path ? repository : await inspect(root));
    if (main.error !== null) continue;
    suggested.set(root, { ...main, ...(known ? joinedWork(known, work) : work) });
  }
  return [...suggested.values()]
    .sort((one, other) => other.lastUsedAt - one.lastUsedAt)
    .slice(0, MAX_SUGGESTIONS);
}

/** A repository's worktrees count as one with it. */
async function mainCheckout(folder: string, env: Environment): Promise<string> {
  const question = ["-C", folder, "rev-parse", "--path-format=absolute", "--git-common-dir"];
  const { code, stdout } = await runFile("git", question, { env, timeoutMs: 5_000 });
  const gitFolder = stdout.trim();
  return code === 0 && gitFolder.endsWith("/.git") ? path.dirname(gitFolder) : folder;
}
