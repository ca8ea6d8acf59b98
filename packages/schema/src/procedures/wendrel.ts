import { query, SessionInput } from "./procedure.ts";

export const wendrelProcedures = {
  /** The conversation with the assistant that started a session. */
  "wendrel.origin": query(SessionInput).answers<{
    sessionId: string;
    title: string | null;
  } | null>(),
};
