import { basename } from "node:path";
import type { Environment } from "@quillmere/computer/environment.ts";
import { realPath } from "@quillmere/computer/files/path-within.ts";
import type { RepositoryChoice } from "@quillmere/schema/bridge/repositories.ts";
import { gitAnswer, ORIGIN } from "./git-answer.ts";
import { pickedRepository } from "./picked-folder.ts";

const LIMIT_MS = 5_000;

/** What git says about a folder that a person picked, or that their agents worked in. */
export async function inspectRepository(
  folder: string,
  env: Environment,
): Promise<RepositoryChoice> {
  const git = { env, timeoutMs: LIMIT_MS };
  const told = await gitAnswer(folder, ["rev-parse", "--show-toplevel"], git);
  if (!told) {
    const error = "Not a git repository, so there is nothing to save sessions for.";
    return { path: folder, name: basename(folder), remote: false, error };
  }
  // On Windows git tells a path with other slashes than everything else does.
  const root = realPath(told);
  const origin = await gitAnswer(root, ORIGIN, git);
  return { path: root, name: basename(root), remote: origin !== "", error: null };
}

/** Each repository once, where its first folder stands. */
export async function inspectRepositories(
  folders: string[],
  env: Environment,
): Promise<RepositoryChoice[]> {
  const choices = await Promise.all(
    folders.map((folder) => inspectRepository(pickedRepository(folder), env)),
  );
  return choices.filter(
    ({ path }, place) => choices.findIndex((choice) => choice.path === path) === place,
  );
}
