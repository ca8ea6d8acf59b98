import { z } from "zod";
import { query } from "./procedure.ts";

export interface Project {
  entityId: string;
  name: string;
  /** Markdown. */
  description: string | null;
  /** Its colour, in degrees. */
  hue: number | null;
  /** In the order in which they were chosen. */
  leads: { id: string }[];
  archived: boolean;
  /** The tracker that it is synced from. */
  provider: string | null;
  /** Over the issues that the reader may see. */
  openIssueCount: number;
  issueCount: number;
}

export const projectProcedures = {
  /** By name, archived ones last. */
  "projects.list": query(
    z.object({ includeArchived: z.boolean().default(false) }).default({ includeArchived: false }),
  ).answers<Project[]>(),
};
