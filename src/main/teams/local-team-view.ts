import { knownLocalTeams, localTeamOf } from "@quillmere/api-client/hosted-workspaces.ts";
import { readDeviceConfig } from "@quillmere/api-client/local-device.ts";
import { readTeamMembersCache } from "@quillmere/api-client/team-members.ts";
import { signedInUser } from "@quillmere/auth-client/credential.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { LocalTeamMembersView, LocalTeamView } from "@quillmere/schema/bridge/teams.ts";

const SIGNED_OUT: LocalTeamView = { signedIn: false, team: null, teams: [] };

/**
 * The Local team that the window shows: null for Personal, and undefined while Local is one place.
 * Then the team counts that this computer shares with.
 */
export type SelectedTeam = string | null | undefined;

/** The team in view, and all teams of the person, as this computer's files say. */
export function localTeamView(selected: SelectedTeam, env: Environment): LocalTeamView {
  const userId = signedInUser(env);
  if (userId === undefined) return SIGNED_OUT;
  const known = knownLocalTeams(env, userId);
  const teams = known.map(({ orgId, name, role }) => ({
    orgId,
    name,
    admin: role === "org:admin",
  }));
  const team = teamInView(selected, userId, env);
  if (!team) return { signedIn: true, team: null, teams };
  const admin = teams.some(({ orgId, admin }) => orgId === team.orgId && admin);
  const members = known.find(({ orgId }) => orgId === team.orgId)?.memberCount ?? null;
  return { signedIn: true, team: { ...team, admin, members }, teams };
}

/** Who is on the team in view; nothing until the daemon has read the list for this person. */
export function localTeamMembers(
  selected: SelectedTeam,
  env: Environment,
): LocalTeamMembersView | null {
  const userId = signedInUser(env);
  const team = userId && teamInView(selected, userId, env);
  const cache = team ? readTeamMembersCache(team.orgId, userId, env) : undefined;
  if (!cache) return null;
  const { orgId, fetchedAt, admin, members, invitations } = cache;
  // While Local is one place, the person works there under this computer's own id.
  const ownId = selected === undefined && readDeviceConfig(env)?.identity.principalId;
  const shown = members.map((member) =>
    ownId && member.userId === userId ? { ...member, principalId: ownId } : member,
  );
  return { orgId, fetchedAt, admin, members: shown, invitations };
}

function teamInView(
  selected: SelectedTeam,
  userId: string,
  env: Environment,
): { orgId: string; name: string } | undefined {
  const shared = localTeamOf(env, userId);
  if (selected === undefined) return shared;
  if (!selected) return undefined;
  const listed = knownLocalTeams(env, userId).find(({ orgId }) => orgId === selected);
  const name = listed?.name ?? (shared?.orgId === selected ? shared.name : selected);
  return { orgId: selected, name };
}
