import type { ReadContext } from "../read-context.ts";
import { titleOf } from "./folded-session.ts";
import type { ReadModel } from "./read-model.ts";
import { canOpenSession } from "./session-access.ts";
import { openSession } from "./session-lookup.ts";

/** Which conversation with the assistant started a session. */
export const wendrelOrigins: ReadModel = {
  version: 1,
  tables: `
    CREATE TABLE wendrel_origins (
      session_id TEXT PRIMARY KEY,
      conversation_id TEXT NOT NULL
    ) STRICT;
  `,
  fold(sql, events) {
    for (const { type, payload } of events) {
      if (type !== "quillmere.session.wendrel_started") continue;
      const { sessionId, conversationSessionId } = payload;
      sql.run`
        INSERT INTO wendrel_origins VALUES (${sessionId}, ${conversationSessionId})
        ON CONFLICT DO NOTHING`;
    }
  },
};

/** Only the person who held the conversation learns of it. */
export function originOf(
  context: ReadContext,
  { sessionId }: { sessionId: string },
): { sessionId: string; title: string | null } | null {
  openSession(context, sessionId);
  const row = context.sql.get<{ conversation_id: string }>`
    SELECT conversation_id FROM wendrel_origins WHERE session_id = ${sessionId}`;
  if (!row || !canOpenSession(context, row.conversation_id)) return null;
  const conversation = openSession(context, row.conversation_id);
  return { sessionId: row.conversation_id, title: titleOf(conversation) };
}
