import type { SessionParticipant } from "@quillmere/schema/procedures/session-records.ts";
import type { StoredEvent } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import { bySession, type ReadModel } from "./read-model.ts";

/** Who started a session, and who wrote, answered or steered in it, not only in what it copied. */
export const participants: ReadModel = {
  version: 2,
  tables: `
    CREATE TABLE participants (
      session_id TEXT NOT NULL,
      principal_id TEXT NOT NULL,
      kind TEXT NOT NULL,
      role TEXT NOT NULL,
      last_act_at TEXT NOT NULL,
      PRIMARY KEY (session_id, principal_id)
    ) STRICT;
    CREATE INDEX participants_by_principal ON participants (principal_id, last_act_at);
  `,
  fold(sql, events) {
    for (const [sessionId, ofSession] of bySession(events)) {
      for (const act of newestActs(ofSession)) saveAct(sql, sessionId, act);
    }
  },
};

/** The starter first, then in the order of their ids. Names are filled in when a row is read. */
export function participantsOf(sql: Sql, sessionId: string): SessionParticipant[] {
  const rows = sql.all<Omit<SessionParticipant, "name">>`
    SELECT role, principal_id AS principalId, kind FROM participants
    WHERE session_id = ${sessionId} ORDER BY role = 'starter' DESC, principal_id`;
  return rows.map((row) => ({ ...row, name: null }));
}

interface Act {
  principalId: string;
  kind: "human" | "agent";
  role: "starter" | "participant";
  at: string;
}

function newestActs(events: readonly StoredEvent[]): Iterable<Act> {
  const acts = new Map<string, Act>();
  for (const event of events) {
    const role = roleIn(event);
    if (!role) continue;
    const { id, kind } = event.actor;
    const known = acts.get(id);
    acts.set(id, {
      principalId: id,
      kind,
      role: known?.role === "starter" ? "starter" : role,
      at: known && known.at > event.occurredAt ? known.at : event.occurredAt,
    });
  }
  return acts.values();
}

function roleIn({ type, from }: StoredEvent): Act["role"] | undefined {
  if (from === "fork") return undefined;
  switch (type) {
    case "quillmere.session.created":
      return "starter";
    case "quillmere.session.message_posted":
    case "quillmere.session.permission_resolved":
    case "quillmere.session.interrupted":
    case "quillmere.session.stop_requested":
    case "quillmere.session.command_issued":
      return "participant";
    default:
      return undefined;
  }
}

function saveAct(sql: Sql, sessionId: string, { principalId, kind, role, at }: Act): void {
  sql.run`
    INSERT INTO participants (session_id, principal_id, kind, role, last_act_at)
    VALUES (${sessionId}, ${principalId}, ${kind}, ${role}, ${at})
    ON CONFLICT DO UPDATE SET
      role = iif(role = 'starter', role, excluded.role),
      last_act_at = max(last_act_at, excluded.last_act_at)`;
}
