import { basename } from "node:path";
import type { Environment } from "@quillmere/auth-client/environment.ts";
import type { RepositoryChoice } from "@quillmere/schema/bridge/repositories.ts";
import { runFile } from "../cli/run.ts";

const GIT_LIMIT_MS = 5_000;

/** What git says about a folder that a person picked, or that their agents worked in. */
export async function inspectRepository(
  folder: string,
  env: Environment,
): Promise<RepositoryChoice> {
  const root = await askGit(folder, ["rev-parse", "--show-toplevel"], env);
  if (!root) {
    const error = "Not a git repository, so there is nothing to save sessions for.";
    return { path: folder, name: basename(folder), remote: false, error };
  }
  const origin = await askGit(root, ["remote", "get-url", "origin"], env);
  return { path: root, name: basename(root), remote: origin !== "", error: null };
}

/** Each repository once, where its first folder stands. */
export async function inspectRepositories(
  folders: string[],
  env: Environment,
): Promise<RepositoryChoice[]> {
  const choices = await Promise.all(folders.map((folder) => inspectRepository(folder, env)));
  return choices.filter(
    ({ path }, place) => choices.findIndex((choice) => choice.path === path) === place,
  );
}

/** Git's answer in a folder; "" when it has none. */
async function askGit(folder: string, question: string[], env: Environment): Promise<string> {
  const settings = { env, timeoutMs: GIT_LIMIT_MS };
  const { code, stdout } = await runFile("git", ["-C", folder, ...question], settings);
  return code === 0 ? stdout.trim() : "";
}
