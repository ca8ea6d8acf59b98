import { teamPrincipalId } from "@quillmere/api-client/team-principal.ts";
import type { Sql } from "@quillmere/backend/store/sql.ts";
import type { RelayTeam } from "@quillmere/daemon/team/relay/relay-team.ts";
import type { RelayDeviceRecord } from "@quillmere/schema/relay/devices.ts";
import { OPEN_TEAM_POLICY, type TeamPolicy } from "@quillmere/schema/team-policy.ts";
import type { Directory, Person, Workspace } from "./directory.ts";
import { RelayDevices } from "./relay-devices.ts";

export interface RelayTeamsOptions {
  directory: Directory;
  /** The log of a workspace. */
  logOf(workspace: Workspace): Promise<Sql>;
}

/** Who takes part in each Local team's relay: the registered devices of its members. */
export class RelayTeams {
  /** What a team's admins decided; a team that is missing here allows everything. */
  readonly policies = new Map<string, TeamPolicy>();
  readonly #options: RelayTeamsOptions;
  readonly #registered = new Map<Workspace, RelayDevices>();
  readonly #versions = new Map<string, { version: number; text: string }>();

  constructor(options: RelayTeamsOptions) {
    this.#options = options;
  }

  /** A team is known to its devices by its tenant id. */
  teamOf(tenantId: string): Workspace | undefined {
    const teams = this.#options.directory.workspaces.filter(({ isLocalTeam }) => isLocalTeam);
    return teams.find((team) => team.tenantId === tenantId);
  }

  async read(team: Workspace): Promise<Omit<RelayTeam, "endpoint">> {
    const { directory } = this.#options;
    const members = team.members.flatMap(({ userId }) => directory.person(userId) ?? []);
    const principalOf = ({ userId }: Person) => teamPrincipalId(team.orgId, userId);
    const devices = await Promise.all(
      members.map(async (person) =>
        (await this.#devicesOf(person)).map((device) => ({
          ...device,
          principalId: principalOf(person),
        })),
      ),
    );
    const people = members.map((person) => ({
      principalId: principalOf(person),
      name: person.name,
    }));
    const policy = this.policies.get(team.orgId) ?? OPEN_TEAM_POLICY;
    const version = this.#versionOf(team, JSON.stringify([devices, people, policy]));
    return {
      roster: { v: 1, team: team.tenantId, version, devices: oneOfEach(devices.flat()) },
      people: { team: team.tenantId, people },
      policy,
    };
  }

  /** The accounts that have a computer in the team's relay. */
  async connectedPeople(team: Workspace): Promise<ReadonlySet<string>> {
    const { roster } = await this.read(team);
    const present = roster.devices.filter(({ revokedAt }) => revokedAt === null);
    const principals = new Set(present.map(({ principalId }) => principalId));
    const isConnected = (userId: string) => principals.has(teamPrincipalId(team.orgId, userId));
    return new Set(team.members.map(({ userId }) => userId).filter(isConnected));
  }

  /** A computer registers in each workspace that its person signs in to. */
  async #devicesOf(person: Person): Promise<RelayDeviceRecord[]> {
    const { directory, logOf } = this.#options;
    const everywhere = directory.workspacesOf(person.userId).map(async (workspace) => {
      const registered = this.#registered.get(workspace) ?? new RelayDevices();
      this.#registered.set(workspace, registered);
      return registered.read(await logOf(workspace));
    });
    const devices = (await Promise.all(everywhere)).flat();
    return devices.filter(({ principalId }) => principalId === person.principalId);
  }

  /** Rises with every change. */
  #versionOf({ orgId }: Workspace, text: string): number {
    const known = this.#versions.get(orgId);
    if (known?.text === text) return known.version;
    const version = (known?.version ?? 0) + 1;
    this.#versions.set(orgId, { version, text });
    return version;
  }
}

/**
 * A device id belongs to whoever registered it first. Once its owner revoked it in one workspace, it
 * is revoked in all of them.
 */
function oneOfEach(devices: readonly RelayDeviceRecord[]): RelayDeviceRecord[] {
  const inOrder = devices.toSorted((a, b) => a.registeredAt.localeCompare(b.registeredAt));
  return [...Map.groupBy(inOrder, ({ deviceId }) => deviceId).values()].flatMap((records) => {
    const [first] = records;
    if (!first) return [];
    const revoked = records.find(
      ({ principalId, revokedAt }) => principalId === first.principalId && revokedAt,
    );
    return [{ ...first, revokedAt: revoked?.revokedAt ?? null }];
  });
}
