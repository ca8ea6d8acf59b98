import { NoInput, query } from "./procedure.ts";

/** What the reader's agents got out of the workspace's memory since Monday. */
export interface Recap {
  /** A memory counts once for each session that was given it. */
  memoriesUsed: number;
  sessionsHelped: number;
  /** How many of those memories came from somebody else. */
  fromTeammates: number;
  teammates: { name: string }[];
  /** The reader's sessions that began. */
  sessionsSaved: number;
}

/** An answer from memory with the events that state it, at least one. */
export interface RecallResult {
  content: string;
  citations: {
    sourceEventId: string;
    session?: { entityId: string; sessionId: string; title: string | null };
  }[];
}

export const memoryProcedures = {
  "memory.recap": query(NoInput).answers<Recap>(),
};
