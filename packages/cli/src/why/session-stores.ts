import { repositoryBackend } from "@quillmere/api-client/backend-choice.ts";
import type { ApiClient } from "@quillmere/api-client/client.ts";
import { readDeviceConfig } from "@quillmere/api-client/local-device.ts";
import { localRepositoryWorkspaces } from "@quillmere/api-client/local-routes.ts";
import { readLocalWorkspaces } from "@quillmere/api-client/local-workspaces.ts";
import { type HostedPlace, hostedPlaces } from "@quillmere/capture/routes.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { MachineContract } from "@quillmere/schema/procedures/contract.ts";
import { failureSentence } from "../failure-sentence.ts";
import { asked, type Hosted, openHosted } from "../hosted/hosted-calls.ts";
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

/** The hosted workspaces of a repository that saves there. */
export async function hostedStores(root: string, env: Environment): Promise<HostedStores> {
  const unpinned = { ...env, QUILLMERE_BACKEND: undefined };
  const { kind } = repositoryBackend(unpinned, root, { rootOf: () => root });
  const places = kind === "hosted" ? hostedPlaces(root, env) : [];
  if (places.length === 0) return { stores: [] };
  try {
    const hosted = openHosted(env);
    const stores = await Promise.all(places.map((place) => hostedStore(place, hosted)));
    return { stores: stores.flat() };
  } catch (error) {
    return { stores: [], problem: failureSentence(error) };
  }
}

/** None for an earlier workspace that the person has left. */
async function hostedStore(
  { orgId, endedAt }: HostedPlace,
  { client, machine }: Hosted,
): Promise<SessionStore[]> {
  const own = machine.forWorkspace(orgId);
  try {
    await asked(own.query("commits.sessions", { shas: [] }));
  } catch (error) {
    if (endedAt === undefined) throw error;
    return [];
  }
  return [{ isHosted: true, client: client(orgId), machine: own }];
}
