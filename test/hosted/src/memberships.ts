/*
 * Implements the backend's membership procedures on top of the in-memory directory. A handler
 * first turns the caller into a person, and where a workspace is involved also finds the
 * directory's own record of it; procedures reserved for admins then check the role before they
 * change anything. Changes are made on the directory's objects themselves, so later calls see
 * them. Local teams have a second way in: an invitation is matched to a person by email, and
 * accepting it turns it into a membership.
 */
import type { Memberships } from "@quillmere/backend/ports.ts";
import type { Caller, Workspace as StoredWorkspace } from "@quillmere/backend/read-context.ts";
import { notFound, Refusal } from "@quillmere/backend/refusal.ts";
import type { Directory, Person, Workspace } from "./directory.ts";

export interface MembershipsOptions {
  directory: Directory;
  /** The workspace that a caller picked when signing in. */
  signInOrgOf(caller: Caller): string | undefined;
  /** The accounts that have a computer in a team's relay. */
  connectedIn(workspace: Workspace): Promise<ReadonlySet<string>>;
}

/** Answers the procedures about accounts, memberships and invitations. */
export function memberships({
  directory,
  signInOrgOf,
  connectedIn,
}: MembershipsOptions): Memberships {
  // Callers carry a principalId, while members are listed by userId; this is the step from one to
  // the other. A caller without a person gets the same refusal as a missing workspace.
  const personOf = ({ caller }: { caller: Caller }): Person => {
    const person = directory.people.find(({ principalId }) => principalId === caller.principalId);
    if (!person) throw notFound();
    return person;
  };
  // The workspace in the request is the backend's stored form. Handlers need the directory's
  // object with the same id, since renaming or revoking on the stored one would not reach the
  // directory.
  const lookUp = ({ caller, workspace }: { caller: Caller; workspace: StoredWorkspace }) => {
    const person = personOf({ caller });
    const place = directory.workspaces.find(
      ({ workspaceId }) => workspaceId === workspace.workspaceId,
    );
    if (!place) throw notFound();
    return { person, workspace: place };
  };
  // Handlers that take no workspace use personOf alone; the others go through lookUp.
  return {
    "principals.workspaces": (_input, from) => {
      const person = personOf(from);
      const signInOrg = signInOrgOf(from.caller);
      // For "Pier Works" the slug is "pier-works". The signIn flag marks the workspace picked at
      // sign-in, and localTeam is left out, not set to false, for an ordinary workspace.
      return {
        workspaces: directory.workspacesOf(person.userId).map((known) => ({
          orgId: known.orgId,
          name: known.name,
          slug: known.name.toLowerCase().replaceAll(" ", "-"),
          signIn: known.orgId === signInOrg,
          githubOwners: known.githubOwners,
          role: `org:${roleOf(known, person)}`,
          memberCount: known.members.length,
          ...(known.isLocalTeam && { localTeam: true }),
        })),
      };
    },
    "workspace.members": async (_input, from) => {
      const { person, workspace } = lookUp(from);
      const connected = await connectedIn(workspace);
      // Members are joined with their person record; an id that the directory does not know is
      // left out instead of failing the whole list.
      const members = workspace.members.flatMap(({ userId, role, joinedAt }) => {
        const member = directory.person(userId);
        if (!member) return [];
        const { principalId, name, email } = member;
        const isConnected = connected.has(userId);
        return [{ userId, principalId, name, email, role, joinedAt, connected: isConnected }];
      });
      // Other members get no invitations key at all, which differs from an admin's empty list.
      const isAdmin = roleOf(workspace, person) === "admin";
      return { members, ...(isAdmin && { invitations: workspace.invitations }) };
    },
    "workspace.invite": ({ email }, from) => {
      const { person, workspace } = lookUp(from);
      adminOnly(workspace, person, "Only the workspace's admin can invite people.");
      // Emails are compared without regard to case, so "Ana@" and "ana@" are one person. An
      // unknown member yields undefined, which equals no email.
      const member = workspace.members
        .map(({ userId }) => directory.person(userId))
        .find((known) => known?.email.toLowerCase() === email.toLowerCase());
      if (member) {
        throw new Refusal("BAD_REQUEST", `${member.name} is in this workspace already.`);
      }
      directory.invite(workspace, email);
      return { email };
    },
    "workspace.revokeInvitation": ({ id }, from) => {
      const { person, workspace } = lookUp(from);
      adminOnly(workspace, person, "Only the workspace's admin can withdraw invitations.");
      // An id that is not in the list changes nothing and still answers null, so withdrawing twice
      // does no harm.
      workspace.invitations = workspace.invitations.filter((invitation) => invitation.id !== id);
      return null;
    },
    "workspace.rename": ({ name }, from) => {
      const { person, workspace } = lookUp(from);
      adminOnly(workspace, person, "Only an admin can rename this workspace.");
      workspace.name = name;
      return { name };
    },
    "localTeams.create": ({ name }, from) => {
      const person = personOf(from);
      // The creator is the one member at the start; others come in through localTeams.accept.
      const { orgId } = directory.addWorkspace(name, [person], { isLocalTeam: true });
      return { orgId, name };
    },
    "localTeams.invited": (_input, from) => ({
      invitations: invitationsFor(directory, personOf(from)).map(({ invitation, team }) => ({
        id: invitation.id,
        orgId: team.orgId,
        team: team.name,
        email: invitation.email,
      })),
    }),
    "localTeams.accept": ({ invitationId }, from) => {
      const person = personOf(from);
      // The search covers just the invitations sent to the caller's own email, so the id of
      // somebody else's invitation is answered as not found.
      const waiting = invitationsFor(directory, person);
      const found = waiting.find(({ invitation }) => invitation.id === invitationId);
      if (!found) throw notFound();
      const { team } = found;
      // The invitation goes after the join, so it is still there if join throws. Once it is gone,
      // accepting it again is refused as not found.
      directory.join(team, person.userId);
      team.invitations = team.invitations.filter(({ id }) => id !== invitationId);
      return { orgId: team.orgId, name: team.name };
    },
  };
}

/**
 * Somebody who is not in the list counts as "member", so a missing entry never gives admin rights.
 */
function roleOf(workspace: Workspace, person: Person): "admin" | "member" {
  const member = workspace.members.find(({ userId }) => userId === person.userId);
  return member?.role ?? "member";
}

/**
 * Must run before the change it guards, as it stops a handler by throwing.
 */
function adminOnly(workspace: Workspace, person: Person, message: string): void {
  if (roleOf(workspace, person) !== "admin") throw new Refusal("FORBIDDEN", message);
}

/**
 * Pairs each invitation with its team, because accepting needs the team and the invitation itself
 * is not relied on to name it. Invitations to ordinary workspaces are left out.
 */
function invitationsFor(directory: Directory, person: Person) {
  return directory.workspaces
    .filter(({ isLocalTeam }) => isLocalTeam)
    .flatMap((team) => team.invitations.map((invitation) => ({ invitation, team })))
    .filter(({ invitation }) => invitation.email.toLowerCase() === person.email.toLowerCase());
}
