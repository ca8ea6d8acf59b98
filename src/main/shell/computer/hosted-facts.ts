import { knownWorkspaces } from "@quillmere/api-client/hosted-workspaces.ts";
import { readWorkspacesFile } from "@quillmere/api-client/workspaces-file.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { ORG_ID } from "@quillmere/schema/ids.ts";
import type { HostedWorkspaceOption } from "../../../shared/shell-state.ts";
import { sameOrigin } from "../web-urls.ts";

/** The hosted workspaces of a person, as this computer's file lists them for the API in use. */
export function hostedWorkspaceOptions(
  env: Environment,
  userId: string,
  hostedUrl: string | null,
): HostedWorkspaceOption[] {
  const { list } = readWorkspacesFile(env);
  const isForApi = list && hostedUrl !== null && sameOrigin(list.apiUrl, hostedUrl);
  if (!isForApi) return [];
  return knownWorkspaces(env, userId)
    .filter(({ orgId }) => ORG_ID.test(orgId))
    .map(({ orgId, name, role, signIn }) => ({ orgId, name: name.trim() || orgId, role, signIn }));
}

export function signInWorkspaceName(env: Environment, userId: string): string | null {
  const workspaces = knownWorkspaces(env, userId);
  const own = workspaces.find(({ signIn }) => signIn);
  return (own ?? (workspaces.length === 1 ? workspaces[0] : undefined))?.name.trim() || null;
}
