import { NoInput, neverBatched, query } from "./procedure.ts";

/** A member, or a person known from their work. Counts hold what the reader may see. */
export interface PersonRow {
  principalId: string;
  displayName: string | null;
  member: boolean;
  /** No member; their sessions came through a repository's git. */
  sharedThroughGit: boolean;
  openItemCount: number;
  /** Older services leave it out. */
  sessionCount?: number;
  /** Those of them that forks brought here: their person shares the same ones through git. */
  copiedSessions?: string[];
  lastActiveAt: string | null;
}

export const peopleProcedures = {
  "people.list": neverBatched(query(NoInput).answers<PersonRow[]>()),
};
