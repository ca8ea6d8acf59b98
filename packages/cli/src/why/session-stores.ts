import { repositoryBackend } from "@quillmere/api-client/backend-choice.ts";
import type { ApiClient } from "@quillmere/api-client/client.ts";
import { workspaceRouteFor } from "@quillmere/api-client/hosted-api.ts";
import { readDeviceConfig } from "@quillmere/api-client/local-device.ts";
import { localRepositoryWorkspaces } from "@quillmere/api-client/local-routes.ts";
import { readLocalWorkspaces } from "@quillmere/api-client/local-workspaces.ts";
import { routeHeader } from "@quillmere/api-client/workspace-route.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { MachineContract } from "@quillmere/schema/procedures/contract.ts";
import { failureSentence } from "../failure-sentence.ts";
import { asked, openHosted } from "../hosted/hosted-calls.ts";
import { openLocal } from "../local-calls.ts";

/** A workspace in which sessions of a repository may be. */
export interface SessionStore {
  isHosted: boolean;
  client: ApiClient;
  machine: Pick<ApiClient<MachineContract>, "query">;
}

/** On this computer: those that the repository saves to now, then the others, where it may have saved before. */
export async function localStores(root: string, env: Environment): Promise<SessionStore[]> {
  if (!readDeviceConfig(env)) return [];
  const local = await openLocal(env);
  const all = readLocalWorkspaces(env).teams.map(({ orgId }) => orgId);
  const workspaces = new Set([...localRepositoryWorkspaces(root, env), ...all, null]);
  return Array.from(workspaces, (workspace) => ({
    isHosted: false,
    client: local.client(workspace),
    machine: local.machine(workspace),
  }));
}

interface HostedStores {
  stores: SessionStore[];
  /** Why nobody could ask there. */
  problem?: string;
}

/** The hosted workspace of a repository that saves there. */
export async function hostedStores(root: string, env: Environment): Promise<HostedStores> {
  const rootOf = () => root;
  const unpinned = { ...env, QUILLMERE_BACKEND: undefined };
  const route = workspaceRouteFor(env, root, rootOf);
  const isHosted = repositoryBackend(unpinned, root, { rootOf }).kind === "hosted";
  if (!isHosted || route.kind === "unchosen") return { stores: [] };
  try {
    const workspace = routeHeader(route);
    const hosted = openHosted(env);
    const client = hosted.client(workspace);
    const machine = hosted.machine.forWorkspace(workspace);
    await asked(machine.query("commits.sessions", { shas: [] }));
    return { stores: [{ isHosted, client, machine }] };
  } catch (error) {
    return { stores: [], problem: failureSentence(error) };
  }
}
