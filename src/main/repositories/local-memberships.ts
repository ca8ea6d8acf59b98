import { repositoryBackend } from "@quillmere/api-client/backend-choice.ts";
import { localRepositoryWorkspaces, localRootOf } from "@quillmere/api-client/local-routes.ts";
import { memberKey } from "@quillmere/api-client/local-workspaces.ts";
import type { Environment } from "@quillmere/auth-client/environment.ts";
import type { EnabledRepository } from "@quillmere/schema/bridge/repositories.ts";
import type { Backend } from "../../shared/shell-state.ts";
import { enabledRepositories } from "./enabled-repositories.ts";

/** A listed path is its own root: nobody needs to ask git. */
export const ITSELF = (path: string): string => path;

/** Where a listed repository saves, whatever backend the app itself was started with. */
export function ownBackend(path: string, env: Environment): Backend {
  const unpinned = { ...env, QUILLMERE_BACKEND: undefined };
  return repositoryBackend(unpinned, path, { rootOf: ITSELF }).kind;
}

export function localRepositories(env: Environment): EnabledRepository[] {
  return enabledRepositories(env).filter(({ path }) => ownBackend(path, env) === "local");
}

/**
 * The Local workspaces that a repository saves to, by org id and "personal", in the order in which
 * it joined them. Throws when the file that says so cannot be read.
 */
export function repositoryLocalMembers(path: string, env: Environment): string[] {
  return localRepositoryWorkspaces(localRootOf(path, ITSELF), env).map(memberKey);
}

/** How many of this computer's repositories save to each Local workspace. */
export function localRepositoryCounts(env: Environment): Record<string, number> {
  const counts: Record<string, number> = {};
  try {
    for (const { path } of localRepositories(env)) {
      for (const member of repositoryLocalMembers(path, env))
        counts[member] = (counts[member] ?? 0) + 1;
    }
  } catch {
    return {};
  }
  return counts;
}
