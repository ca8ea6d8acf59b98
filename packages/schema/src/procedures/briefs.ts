import { z } from "zod";
import type { BriefLineKind } from "../events/briefs.ts";
import { harmlessTwice, mutation, query } from "./procedure.ts";

export interface BriefLine {
  /** Names the line within its brief. */
  key: string;
  kind: BriefLineKind;
  text: string;
  /** "team": from the team's wider context. "recorded": a recorded decision. Else from a session. */
  origin: string;
  /** The teammate whose context a team line is. */
  from?: { name?: string };
  sessionId?: string;
  learnedAt?: string;
}

/** What is known about an issue before the work on it starts. */
export interface IssueBrief {
  issue: { ref: string; title: string; description?: string | null };
  /** In the order of the sections. */
  lines: readonly BriefLine[];
  /** What people struck from it earlier. */
  struck: readonly { key: string; text: string; strike: { by: { name?: string } } }[];
  sessions: {
    read: number;
    /** So many of them left a conclusion. */
    concluded: number;
    /** Sessions that only mentioned the issue and are left out. */
    mentionedOnly: number;
  };
  /** Set when the team's wider context was asked; `abstained` when it offered nothing. */
  team?: { abstained?: boolean };
}

export const briefProcedures = {
  "briefs.detail": query(z.object({ entityId: z.string().min(1) })).answers<IssueBrief>(),
  /** Issues that somebody may start on next. */
  "briefs.warm": harmlessTwice(
    mutation(z.object({ entityIds: z.array(z.string().min(1)).min(1).max(5) })).answers<null>(),
  ),
};
