import { apiErrorCode } from "@quillmere/api-client/client-errors.ts";
import { knownLocalTeams, localTeamOf } from "@quillmere/api-client/hosted-workspaces.ts";
import { ensureLocalTeamWorkspace } from "@quillmere/api-client/local-workspaces.ts";
import { changeWorkspacesFile, knownWorkspaceFrom } from "@quillmere/api-client/workspaces-file.ts";
import { refreshMembers } from "@quillmere/daemon/team/members-files.ts";
import { INVITATION_GONE } from "@quillmere/schema/procedures/workspace.ts";
import { readArguments } from "../arguments.ts";
import { answer, type Command, type Surroundings } from "../command.ts";
import { asked, type Hosted, openHosted } from "../hosted/hosted-calls.ts";
import { refreshWorkspaceList } from "../hosted/workspace-list.ts";

const NOT_WAITING =
  "That invitation does not wait for you any more. If you accepted it on another computer, you are on the team already.";
const ROLES = { created: "org:admin", chosen: "org:member" } as const;

interface Team {
  orgId: string;
  name: string;
}

export const listTeams: Command = async (surroundings) => {
  const { env, args } = surroundings;
  readArguments(args, { verb: "team teams" });
  await refreshWorkspaceList(env);
  const teams = knownLocalTeams(env, openHosted(env).userId);
  const none = ["You are on no Local team yet."];
  const lines = teams.map(({ orgId, name }) => `${orgId}  ${name}`);
  answer(surroundings, {}, lines.length > 0 ? lines : none);
};

export const createTeam: Command = async (surroundings) => {
  const { env, args } = surroundings;
  const form = { verb: "team create", values: ["a name"], isFreeText: true };
  const [name = ""] = readArguments(args, form).values;
  const { machine } = openHosted(env);
  const made = await asked(machine.mutate("localTeams.create", { name }));
  await joinHere(made, "created", surroundings);
  answer(surroundings, { team: made }, [`Made ${made.name}. This computer shares with it now.`]);
};

export const renameTeam: Command = async (surroundings) => {
  const { hosted, team, rest } = openTeam(surroundings);
  const form = { verb: "team rename", values: ["a name"], isFreeText: true };
  const [name = ""] = readArguments(rest, form).values;
  const renamed = await asked(hosted.client(team.orgId).mutate("workspace.rename", { name }));
  await refreshWorkspaceList(surroundings.env);
  const listed = knownLocalTeams(surroundings.env).find(({ orgId }) => orgId === team.orgId);
  ensureLocalTeamWorkspace({ ...team, name: renamed.name }, surroundings.env, surroundings.now);
  const switcherUpdated = listed?.name === renamed.name;
  answer(surroundings, { team: { name: renamed.name }, switcherUpdated }, [
    `Renamed to ${renamed.name}.`,
  ]);
};

export const useTeam: Command = async (surroundings) => {
  const { env, args } = surroundings;
  const [orgId] = readArguments(args, { verb: "team use", values: ["a team"] }).values;
  const { userId } = openHosted(env);
  const find = () => knownLocalTeams(env, userId).find((known) => known.orgId === orgId);
  let found = find();
  if (!found) {
    await refreshWorkspaceList(env);
    found = find();
  }
  if (!found) throw new Error("That is not one of your Local teams.");
  const { name } = found;
  await joinHere({ orgId: found.orgId, name }, "chosen", surroundings);
  answer(surroundings, { team: { name } }, [`This computer shares with ${name} now.`]);
};

export const invitePerson: Command = async (surroundings) => {
  const { hosted, team, rest } = openTeam(surroundings);
  const form = { verb: "team invite", values: ["an email address"], isFreeText: true };
  const [email = ""] = readArguments(rest, form).values;
  const invitation = await asked(hosted.client(team.orgId).mutate("workspace.invite", { email }));
  await noteMembers(team.orgId, surroundings);
  answer(surroundings, { invitation }, [`Invited ${invitation.email ?? email} to ${team.name}.`]);
};

export const invitations: Command = async (surroundings) => {
  const { hosted, team, rest } = openTeam(surroundings);
  readArguments(rest, { verb: "team invitations" });
  const answered = await asked(hosted.client(team.orgId).query("workspace.members"));
  const sent = answered.invitations ?? [];
  const lines = sent.map(({ id, email }) => `${id}  ${email}`);
  answer(surroundings, { invitations: sent }, lines.length > 0 ? lines : ["Nobody is invited."]);
};

export const revokeInvitation: Command = async (surroundings) => {
  const { hosted, team, rest } = openTeam(surroundings);
  const form = { verb: "team revoke", values: ["an invitation"] };
  const [id = ""] = readArguments(rest, form).values;
  const client = hosted.client(team.orgId);
  const { invitations: open } = await asked(client.query("workspace.members"));
  // Who may not see the list reads its refusal.
  if (open && !open.some((invitation) => invitation.id === id)) throw new Error(INVITATION_GONE);
  await asked(client.mutate("workspace.revokeInvitation", { id }));
  await noteMembers(team.orgId, surroundings);
  answer(surroundings, {}, ["Withdrew the invitation."]);
};

export const invited: Command = async (surroundings) => {
  const { env, args } = surroundings;
  readArguments(args, { verb: "team invited" });
  const { machine } = openHosted(env);
  const { invitations: waiting } = await asked(machine.query("localTeams.invited"));
  const lines = waiting.map(({ id, team }) => `${id}  ${team}`);
  const none = ["No invitation is waiting for you."];
  answer(surroundings, { invitations: waiting }, lines.length > 0 ? lines : none);
};

export const acceptInvitation: Command = async (surroundings) => {
  const { env, args } = surroundings;
  const form = { verb: "team accept", values: ["an invitation"] };
  const [invitationId = ""] = readArguments(args, form).values;
  const { machine } = openHosted(env);
  const accepted = asked(machine.mutate("localTeams.accept", { invitationId }));
  const joined = await accepted.catch((error: Error) => {
    throw apiErrorCode(error.cause) === "NOT_FOUND" ? new Error(NOT_WAITING) : error;
  });
  await joinHere(joined, "chosen", surroundings);
  answer(surroundings, { team: joined }, [`You joined ${joined.name}.`]);
};

/** The team that a verb is about: the named one, else the one that this computer shares with. */
function openTeam({ env, args }: Surroundings): { hosted: Hosted; team: Team; rest: string[] } {
  const hosted = openHosted(env);
  if (args[0] !== "--team" || args.length < 2) {
    const team = localTeamOf(env, hosted.userId);
    if (!team)
      throw new Error("You are on no Local team yet. Make one with quillmere team create.");
    return { hosted, team, rest: args };
  }
  const orgId = args[1] ?? "";
  const known = knownLocalTeams(env, hosted.userId).find((one) => one.orgId === orgId);
  return { hosted, team: { orgId, name: known?.name ?? orgId }, rest: args.slice(2) };
}

/** This computer holds the team's workspace from now on, and shares with it. */
async function joinHere(
  { orgId, name }: Team,
  how: "created" | "chosen",
  { env, now }: Surroundings,
): Promise<void> {
  ensureLocalTeamWorkspace({ orgId, name }, env, now);
  const chosenAt = new Date(now()).toISOString();
  const localTeam = { orgId, name, chosenAt, how };
  const team = knownWorkspaceFrom({ orgId, name, localTeam: true, role: ROLES[how] });
  // The team shows at once, however long the service takes to list it.
  changeWorkspacesFile(
    env,
    ({ list, ...file }) => {
      const isNew = team && !list?.workspaces.some((known) => known.orgId === orgId);
      const workspaces = [...(list?.workspaces ?? []), ...(isNew ? [team] : [])];
      return { ...file, list: list && { ...list, workspaces }, localTeam };
    },
    now,
  );
  await refreshWorkspaceList(env).catch(() => undefined);
  await noteMembers(orgId, { env, now });
}

/** The app reads from this computer's files who is on a team, and who is invited. */
async function noteMembers(
  orgId: string,
  { env, now }: Pick<Surroundings, "env" | "now">,
): Promise<void> {
  const { userId } = openHosted(env);
  await refreshMembers({ orgId, userId, env }, now).catch(() => undefined);
}
