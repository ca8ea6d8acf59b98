import { z } from "zod";
import { query } from "./procedure.ts";

/** A team within a workspace. */
export interface Team {
  entityId: string;
  name: string;
  archived: boolean;
  /** Principal ids, in the order in which they were added. */
  members: string[];
  /** Open issues of its members that the reader may see. */
  openIssueCount: number;
}

export const teamProcedures = {
  /** By name. */
  "teams.list": query(
    z.object({ includeArchived: z.boolean().default(false) }).default({ includeArchived: false }),
  ).answers<Team[]>(),
};
