import { z } from "zod";
import { NoInput, query } from "./procedure.ts";

/** Somebody the workspace knows, a person or an agent. */
export interface Principal {
  id: string;
  kind: "human" | "agent";
  displayName: string | null;
  /** False for somebody known only from a synced tool or from git: no assignee, no lead. */
  member: boolean;
}

/** One of the hosted workspaces that a person belongs to. */
export interface WorkspaceMembership {
  orgId: string;
  name: string;
  slug: string | null;
  /** The workspace that the sign-in was made for. */
  signIn: boolean;
  githubOwners: string[];
  /** "org:admin" for an admin. */
  role: string | null;
  memberCount: number | null;
  localTeam?: true;
}

export const principalProcedures = {
  "principals.list": query(NoInput).answers<Principal[]>(),
  /** `formerIds`: those that the person had in this workspace before they signed in. */
  "principals.me": query(NoInput).answers<{ principalId: string; formerIds?: string[] }>(),
  "principals.workspaces": query(z.object({ fresh: z.boolean().optional() }).optional()).answers<{
    workspaces: WorkspaceMembership[];
  }>(),
};
