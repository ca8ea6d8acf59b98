import { repositoryBackend } from "@quillmere/api-client/backend-choice.ts";
import { localRootOf } from "@quillmere/api-client/local-routes.ts";
import {
  type LocalWorkspacesFile,
  memberKey,
  readLocalWorkspaces,
  repositoryWorkspaces,
} from "@quillmere/api-client/local-workspaces.ts";
import { readWorkspacesFile } from "@quillmere/api-client/workspaces-file.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { EnabledRepository } from "@quillmere/schema/bridge/repositories.ts";
import type { Backend } from "../../shared/shell-state.ts";
import { enabledRepositories } from "./enabled-repositories.ts";

/** A listed path is its own root: nobody needs to ask git. */
export const ITSELF = (path: string): string => path;

/** Where a listed repository saves, whatever backend the app itself was started with. */
export function ownBackend(
  path: string,
  env: Environment,
  file = readWorkspacesFile(env),
): Backend {
  const unpinned = { ...env, QUILLMERE_BACKEND: undefined };
  return repositoryBackend(unpinned, path, { file, rootOf: ITSELF }).kind;
}

export function localRepositories(env: Environment): EnabledRepository[] {
  const file = readWorkspacesFile(env);
  return enabledRepositories(env).filter(({ path }) => ownBackend(path, env, file) === "local");
}

/**
 * The Local workspaces that a repository saves to, by org id and "personal", in the order in which
 * it joined them. Throws when the file that says so cannot be read.
 */
export function repositoryLocalMembers(
  path: string,
  env: Environment,
  file: LocalWorkspacesFile = readLocalWorkspaces(env),
): string[] {
  const assignment = file.repositories[localRootOf(path, ITSELF)];
  return (assignment ? repositoryWorkspaces(assignment) : [null]).map(memberKey);
}

/** How many of this computer's repositories save to each Local workspace. */
export function localRepositoryCounts(env: Environment): Record<string, number> {
  const counts: Record<string, number> = {};
  try {
    const file = readLocalWorkspaces(env);
    for (const { path } of localRepositories(env)) {
      for (const member of repositoryLocalMembers(path, env, file)) {
        counts[member] = (counts[member] ?? 0) + 1;
      }
    }
  } catch {
    return {};
  }
  return counts;
}
