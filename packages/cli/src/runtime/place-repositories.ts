import { repositoryBackend } from "@quillmere/api-client/backend-choice.ts";
import {
  type EnabledRepository,
  readEnabledRepositories,
} from "@quillmere/api-client/enabled-repositories.ts";
import { workspaceRouteFor } from "@quillmere/api-client/hosted-api.ts";
import { knownWorkspaces } from "@quillmere/api-client/hosted-workspaces.ts";
import { routeHeader } from "@quillmere/api-client/workspace-route.ts";
import { signedInUser } from "@quillmere/auth-client/credential.ts";
import type { RunPlace } from "@quillmere/capture/run-place.ts";
import type { Environment } from "@quillmere/computer/environment.ts";

/** Where a workspace may send runs: a hosted one hears of the repositories alone that save to it. */
export function repositoriesOf(
  { backend, workspace }: RunPlace,
  env: Environment,
): EnabledRepository[] {
  const known = readEnabledRepositories(env);
  if (backend === "local") return known;
  return known.filter(({ root }) => hostedWorkspaceOf(root, env) === workspace);
}

/** Null is the sign-in's own; nothing for a repository that saves to this computer, or nowhere yet. */
export function hostedWorkspaceOf(root: string, env: Environment): string | null | undefined {
  const rootOf = () => root;
  // What this process is pinned to says nothing about where the repository's work is saved.
  const { kind } = repositoryBackend({ ...env, QUILLMERE_BACKEND: undefined }, root, { rootOf });
  const route = workspaceRouteFor(env, root, rootOf);
  if (kind === "local" || route.kind === "unchosen") return undefined;
  const own = knownWorkspaces(env, signedInUser(env)).find(({ signIn }) => signIn)?.orgId;
  const orgId = routeHeader(route);
  return orgId === own ? null : orgId;
}
