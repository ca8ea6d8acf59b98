import { z } from "zod";
import { query } from "../procedure.ts";

/** The session that made a commit. */
export interface CommitSession {
  sha: string;
  sessionId: string;
  title: string | null;
  agent: string | null;
  atEventId: string;
  committedAt: string;
}

export const commitProcedures = {
  "commits.sessions": query(
    z.object({ shas: z.array(z.string().min(7).max(64)).max(200) }),
  ).answers<CommitSession[]>(),
};
