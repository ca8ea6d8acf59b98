import { z } from "zod";
import { query } from "./procedure.ts";

export interface SearchHit {
  type: "issue" | "session" | "decision" | "ticket" | "person" | "agent";
  /** The entity id; of a session its session id. */
  id: string;
  title: string;
  /** Of a session its agent's stamp, else words. */
  subtitle?: string;
  ref?: string;
  /** One scale for all types. */
  score: number;
  sessionId?: string;
}

export const searchProcedures = {
  "search.universal": query(
    z.object({ query: z.string(), limit: z.int().min(1).max(50).default(20) }),
  ).answers<SearchHit[]>(),
};
