import { randomUUID } from "node:crypto";
import type { Credentials } from "@quillmere/backend/http/handler.ts";
import { Refusal } from "@quillmere/backend/refusal.ts";
import type { Directory, Person, Workspace } from "./directory.ts";
import type { Issuer } from "./issuer.ts";

/** Who asks, and for which of their workspaces. */
export interface HostedCaller {
  person: Person;
  workspace: Workspace;
  /** The workspace that the person picked when signing in. */
  signInOrg: string | undefined;
}

/** Refuses whoever has no business here, and for a workspace that is not theirs. */
export function callerOf(
  { bearer = "", workspace: named, isAboutTeams }: Credentials,
  issuer: Issuer,
  directory: Directory,
): HostedCaller {
  const signIn = issuer.signInOf(bearer);
  const person = directory.person(signIn?.userId ?? "");
  if (!signIn || !person) {
    throw new Refusal("UNAUTHORIZED", "Your sign-in has ended. Sign in again.");
  }
  const own = directory.workspacesOf(person.userId);
  const workspace = own.find(({ orgId }) => orgId === (named ?? signIn.orgId));
  if (workspace) return { person, workspace, signInOrg: signIn.orgId };
  if (named) {
    throw new Refusal("FORBIDDEN", "You are not a member of this workspace.", "not_member");
  }
  if (isAboutTeams) {
    return { person, workspace: own[0] ?? lobbyOf(person), signInOrg: signIn.orgId };
  }
  if (signIn.orgId) {
    throw new Refusal(
      "FORBIDDEN",
      "Your access to this workspace has ended. Ask its admin to invite you again.",
      "access_ended",
    );
  }
  throw new Refusal(
    "FORBIDDEN",
    "You are in no workspace yet. Ask a teammate to invite you.",
    "not_invited",
  );
}

/** Where somebody stands who is in no workspace: they can still be invited to a Local team. */
function lobbyOf({ userId }: Person): Workspace {
  return {
    orgId: `org_lobby_${userId}`,
    tenantId: randomUUID(),
    workspaceId: randomUUID(),
    name: "",
    githubOwners: [],
    isLocalTeam: false,
    members: [],
    left: [],
    invitations: [],
  };
}
