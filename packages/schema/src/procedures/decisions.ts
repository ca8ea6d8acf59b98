import { z } from "zod";
import type { DecisionRow, IssueRow } from "./issues.ts";
import { query } from "./procedure.ts";

/** What was recorded about one issue. */
export interface DecisionLog {
  issue: Pick<IssueRow, "entityId" | "ref" | "title" | "status" | "statusCategory">;
  /** The sessions that worked on the issue. */
  sessions: { entityId: string; sessionId: string; title: string | null }[];
  /** Newest first; of a summary the newest alone. */
  decisions: DecisionRow[];
  /** Of a summary: how many there are, and their ids. */
  decisionCount?: number;
  decisionIds?: string[];
}

export const decisionProcedures = {
  /** The log with the newest entry first. */
  "decisions.byIssue": query(
    z
      .object({
        limit: z.int().min(1).max(1000).default(200),
        summary: z.boolean().default(true),
        /** An issue's id, or an entry's: the logs that it leads to, however old they are. */
        about: z.string().min(1).optional(),
      })
      .default({ limit: 200, summary: true }),
  ).answers<{
    logs: DecisionLog[];
    /** What was recorded and reaches no issue. */
    unlinkedCount: number;
    /** After an update the logs are made anew, the newest first: more will come. */
    isGrowing?: true;
  }>(),
  "decisions.log": query(
    z.object({
      issueEntityId: z.string().min(1),
      cursor: z.string().nullish(),
      limit: z.int().min(1).max(200).default(50),
    }),
  ).answers<{ entries: DecisionRow[]; nextCursor: string | null }>(),
};
