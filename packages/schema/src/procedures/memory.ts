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

export const memoryProcedures = {
  "memory.recap": query(NoInput).answers<Recap>(),
};
