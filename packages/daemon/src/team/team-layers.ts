import { hostedApiUrl } from "@quillmere/api-client/api-url.ts";
import { localTeamOf } from "@quillmere/api-client/hosted-workspaces.ts";
import { readDeviceConfig } from "@quillmere/api-client/local-device.ts";
import {
  credentialsPath,
  readCredentials,
  signedInUser,
} from "@quillmere/auth-client/credential.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { AttentionPresence } from "@quillmere/schema/attention.ts";
import { ActionError } from "../actions/action.ts";
import type { LocalStores } from "../threads/local-stores.ts";
import type { TeamLayer } from "./team-layer.ts";
import { teamsOf } from "./team-people.ts";

export interface TeamLayersOptions {
  env: Environment;
  stores: LocalStores;
  /** What teammates' computers tell of their sessions now, for one workspace. */
  onPresence(workspaceId: string, told: AttentionPresence[]): void;
  /** Somebody joined a team or left it. */
  onTeamChange(): void;
  now(): number;
  log(line: string): void;
}

/** The live sessions of every Local team that the signed-in person has on this computer. */
export class TeamLayers {
  readonly #options: TeamLayersOptions;
  /** By team. */
  readonly #layers = new Map<string, TeamLayer>();
  /** Whom the layers are for, and the key with which their computer shows itself. */
  #account = "";
  #hasStopped = false;

  constructor(options: TeamLayersOptions) {
    this.#options = options;
  }

  get all(): TeamLayer[] {
    return [...this.#layers.values()];
  }

  /** Starts and stops what the person's files say now. */
  async refresh(): Promise<void> {
    const { env } = this.#options;
    const userId = signedInUser(env);
    // Most people have no team: its code is loaded once somebody does.
    if (this.#layers.size === 0 && (!userId || teamsOf(env, userId).length === 0)) return;
    const { readRelayDevice } = await import("@quillmere/api-client/device-key.ts");
    const { TeamLayer } = await import("./team-layer.ts");
    if (this.#hasStopped) return;
    const signedIn = readCredentials(credentialsPath(env));
    const apiUrl = hostedApiUrl(env);
    const account = [signedIn?.userId, apiUrl, readRelayDevice(env)?.deviceId].join(" ");
    const teams = signedIn && apiUrl && readDeviceConfig(env) ? teamsOf(env, signedIn.userId) : [];
    const isOver = (orgId: string) => account !== this.#account || !teams.includes(orgId);
    const over = [...this.#layers].filter(([orgId]) => isOver(orgId));
    for (const [orgId] of over) this.#layers.delete(orgId);
    this.#account = account;
    for (const orgId of teams) {
      if (!signedIn || !apiUrl || this.#layers.has(orgId)) continue;
      const { userId, displayName: name = null } = signedIn;
      this.#layers.set(orgId, new TeamLayer({ ...this.#options, orgId, userId, name, apiUrl }));
    }
    await Promise.all(over.map(([, layer]) => layer.stop()));
  }

  /** The layer of a team, else of the one that this computer shares with. Refuses while it is off. */
  async of(workspace: string | undefined): Promise<TeamLayer> {
    await this.refresh();
    const { env } = this.#options;
    const userId = signedInUser(env);
    if (!userId || !hostedApiUrl(env)) {
      throw new ActionError("off", "Sign in to share live sessions with your team.");
    }
    const layer = this.#layers.get(workspace ?? localTeamOf(env, userId)?.orgId ?? "");
    if (workspace && !teamsOf(env, userId).includes(workspace)) {
      throw new ActionError("off", "You are not on this team any more.");
    }
    if (!layer) {
      throw new ActionError(
        "off",
        "You are on no Local team yet. Make one or accept an invitation to share live sessions.",
      );
    }
    await layer.settled();
    return layer;
  }

  /** The team that a session of this person belongs to. */
  async ofOwnSession(sessionId: string): Promise<TeamLayer | undefined> {
    for (const layer of this.all) {
      if (await layer.own.placeOf(sessionId)) return layer;
    }
    return undefined;
  }

  async stop(): Promise<void> {
    this.#hasStopped = true;
    const layers = this.all;
    this.#layers.clear();
    await Promise.all(layers.map((layer) => layer.stop()));
  }
}
