import { notFound, Refusal } from "@quillmere/backend/refusal.ts";
import type {
  Contract,
  MachineContract,
  PathAnswer,
  PathInput,
} from "@quillmere/schema/procedures/contract.ts";
import type { HostedCaller } from "./callers.ts";
import type { Directory, Person, Workspace } from "./directory.ts";

type Both = Contract & MachineContract;

/** The procedures that only a hosted service can answer: memberships and invitations. */
export type HostedProcedures = {
  [Path in
    | "localTeams.accept"
    | "localTeams.create"
    | "localTeams.invited"
    | "principals.workspaces"
    | "workspace.invite"
    | "workspace.members"
    | "workspace.rename"
    | "workspace.revokeInvitation"]: (
    input: PathInput<Both, Path>,
    caller: HostedCaller,
  ) => PathAnswer<Both, Path>;
};

export function hostedProcedures(directory: Directory): HostedProcedures {
  return {
    "principals.workspaces": (_input, { person, workspace }) => ({
      workspaces: directory.workspacesOf(person.userId).map((known) => ({
        orgId: known.orgId,
        name: known.name,
        slug: known.name.toLowerCase().replaceAll(" ", "-"),
        signIn: known === workspace,
        githubOwners: known.githubOwners,
        role: `org:${roleOf(known, person)}`,
        memberCount: known.members.length,
        ...(known.isLocalTeam && { localTeam: true }),
      })),
    }),
    "workspace.members": (_input, { person, workspace }) => ({
      members: workspace.members.flatMap(({ userId, role, joinedAt }) => {
        const member = directory.person(userId);
        if (!member) return [];
        const { name, email } = member;
        return [{ userId, principalId: null, name, email, role, joinedAt, connected: false }];
      }),
      ...(roleOf(workspace, person) === "admin" && { invitations: workspace.invitations }),
    }),
    "workspace.invite": ({ email }, { person, workspace }) => {
      adminOnly(workspace, person, "Only the workspace's admin can invite people.");
      const member = workspace.members
        .map(({ userId }) => directory.person(userId))
        .find((known) => known?.email.toLowerCase() === email.toLowerCase());
      if (member) {
        throw new Refusal("BAD_REQUEST", `${member.name} is in this workspace already.`);
      }
      directory.invite(workspace, email);
      return { email };
    },
    "workspace.revokeInvitation": ({ id }, { person, workspace }) => {
      adminOnly(workspace, person, "Only the workspace's admin can withdraw invitations.");
      workspace.invitations = workspace.invitations.filter((invitation) => invitation.id !== id);
      return null;
    },
    "workspace.rename": ({ name }, { person, workspace }) => {
      adminOnly(workspace, person, "Only an admin can rename this workspace.");
      workspace.name = name;
      return { name };
    },
    "localTeams.create": ({ name }, { person }) => {
      const { orgId } = directory.addWorkspace(name, [person], { isLocalTeam: true });
      return { orgId, name };
    },
    "localTeams.invited": (_input, { person }) => ({
      invitations: invitationsFor(directory, person).map(({ invitation, team }) => ({
        id: invitation.id,
        orgId: team.orgId,
        team: team.name,
        email: invitation.email,
      })),
    }),
    "localTeams.accept": ({ invitationId }, { person }) => {
      const waiting = invitationsFor(directory, person);
      const found = waiting.find(({ invitation }) => invitation.id === invitationId);
      if (!found) throw notFound();
      const { team } = found;
      directory.join(team, person.userId);
      team.invitations = team.invitations.filter(({ id }) => id !== invitationId);
      return { orgId: team.orgId, name: team.name };
    },
  };
}

function roleOf(workspace: Workspace, person: Person): "admin" | "member" {
  const member = workspace.members.find(({ userId }) => userId === person.userId);
  return member?.role ?? "member";
}

function adminOnly(workspace: Workspace, person: Person, message: string): void {
  if (roleOf(workspace, person) !== "admin") throw new Refusal("FORBIDDEN", message);
}

function invitationsFor(directory: Directory, person: Person) {
  return directory.workspaces
    .filter(({ isLocalTeam }) => isLocalTeam)
    .flatMap((team) => team.invitations.map((invitation) => ({ invitation, team })))
    .filter(({ invitation }) => invitation.email.toLowerCase() === person.email.toLowerCase());
}
