import type { Sql } from "./store/sql.ts";

/** The workspace that a store holds. */
export interface Workspace {
  tenantId: string;
  workspaceId: string;
  /** Local: on this computer alone. Hosted: with a cloud side, memberships and connections. */
  side: "local" | "hosted";
  /** Of a hosted workspace or a Local team; null for Personal. */
  name: string | null;
  /** Personal, on a computer that shares all of Local with one team. */
  isSharedWithTeam?: boolean;
  /** The caller among them. On Personal the caller alone. */
  members: Member[];
  /** Who left it, as far as that is known. */
  formerMembers?: Member[];
}

export interface Member {
  principalId: string;
  name: string | null;
}

/** Who asks. No input ever names an author: the caller is the actor of every event. */
export interface Caller {
  principalId: string;
  /** Ids that the person had here before they signed in: what these did is theirs. */
  formerIds?: string[];
  /** By which the teammates know them, where that is another one. */
  teamId?: string;
  name: string | null;
  isAdmin: boolean;
  /** A live session that its person lets this guest follow and steer. */
  steers?: string;
}

/** What every procedure knows: the store, and who asks in which workspace. */
export interface ReadContext {
  sql: Sql;
  workspace: Workspace;
  caller: Caller;
  now: number;
}
