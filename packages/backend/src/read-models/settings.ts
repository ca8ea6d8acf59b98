import type { StoredEvent } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import { trackerWritesSetting } from "../trackers/takes-changes.ts";
import type { ReadModel } from "./read-model.ts";

/** The latest word on each fact of the workspace: its names, its picture, its set-up. */
export const settings: ReadModel = {
  version: 6,
  tables: `
    CREATE TABLE settings (
      name TEXT PRIMARY KEY,
      value TEXT NOT NULL,
      set_at TEXT NOT NULL,
      event_id TEXT NOT NULL
    ) STRICT;
  `,
  fold(sql, events) {
    for (const event of events) {
      const setting = settingIn(event);
      if (!setting) continue;
      const [name, value] = setting;
      sql.run`
        INSERT INTO settings
        VALUES (${name}, ${JSON.stringify(value)}, ${event.occurredAt}, ${event.id})
        ON CONFLICT DO UPDATE SET value = excluded.value, set_at = excluded.set_at,
          event_id = excluded.event_id
        WHERE (excluded.set_at, excluded.event_id) > (set_at, event_id)`;
    }
  },
};

export interface Setting<Value> {
  value: Value;
  setAt: string;
}

export function settingOf<Value>(sql: Sql, name: string): Setting<Value> | undefined {
  const row = sql.get<{ value: string; set_at: string }>`
    SELECT value, set_at FROM settings WHERE name = ${name}`;
  return row && { value: JSON.parse(row.value), setAt: row.set_at };
}

export function skippedSteps(sql: Sql): string[] {
  const rows = sql.all<{ name: string }>`SELECT name FROM settings WHERE name LIKE 'skipped:%'`;
  return rows.map(({ name }) => name.slice("skipped:".length));
}

function settingIn(event: StoredEvent): [name: string, value: unknown] | undefined {
  switch (event.type) {
    case "quillmere.workspace.named":
      return ["seeded-name", event.payload.name];
    case "quillmere.workspace.renamed":
      return ["name", event.payload.name];
    case "quillmere.workspace.issue_prefix_set":
      return ["issue-prefix", event.payload.prefix];
    case "quillmere.workspace.image_set":
      return ["image", event.payload.imageUrl];
    case "quillmere.workspace.setup_step_skipped":
      return [`skipped:${event.payload.step}`, true];
    case "quillmere.workspace.setup_done":
      return ["setup-done", true];
    case "quillmere.model.spend_limit_set":
      return ["notes-daily-limit", event.payload.usd];
    case "quillmere.model.source_set":
      return ["claude-source", event.payload.claudeSource];
    case "quillmere.model.credential_stored": {
      const { provider, credentialHint: hint } = event.payload;
      return [`model-key:${provider}`, { hint, addedBy: event.actor.id }];
    }
    case "quillmere.model.credential_rejected": {
      const { provider, credentialHint: hint, status } = event.payload;
      return [`model-key-rejected:${provider}`, { hint, status }];
    }
    case "quillmere.model.credential_removed":
      return [`model-key:${event.payload.provider}`, null];
    case "quillmere.tracker.connection_created": {
      const { provider, credentialKind, scope } = event.payload;
      // A person's key may do what the person may; an authorization says what it is for.
      const mayWrite = credentialKind !== "oauth" || scope?.access === "write";
      return [trackerWritesSetting(provider), mayWrite];
    }
    case "quillmere.tracker.connection_ended":
      return [trackerWritesSetting(event.payload.provider), false];
    default:
      return undefined;
  }
}
