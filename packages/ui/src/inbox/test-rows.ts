import type { InboxRow } from "@quillmere/schema/inbox.ts";
import type { Principal } from "@quillmere/schema/procedures/principals.ts";

const human = (id: string, displayName: string): Principal => {
  return { id, kind: "human", displayName, member: true };
};

/** The reader is Ada. */
export const PEOPLE = [
  human("ada", "Ada Moreno"),
  human("priya", "Priya Nair"),
  human("tomas", "Tomas Lind"),
];

/** Priya mentions Ada, in a session called like the key; `minute` is its age. */
export function mention(key: string, minute = 0, more: Partial<InboxRow> = {}): InboxRow {
  return {
    key,
    kind: "session_mention",
    at: `2026-11-04T09:${String(59 - minute).padStart(2, "0")}:00.000Z`,
    actorPrincipalId: "priya",
    attention: "direct",
    state: { read: false, flagged: false, archived: false, deletedAt: null },
    session: { sessionId: `s-${key}`, entityId: `e-${key}`, title: key, agent: "codex" },
    ...more,
  };
}
