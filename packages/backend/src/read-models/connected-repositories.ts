import { repositoryKey } from "@quillmere/schema/repository.ts";
import type { StoredEvent } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import type { ReadModel } from "./read-model.ts";

/** The repositories that the workspace has connected through GitHub, and those that it once had. */
export const connectedRepositories: ReadModel = {
  version: 1,
  tables: `
    CREATE TABLE connected_repositories (
      key TEXT PRIMARY KEY,
      full_name TEXT NOT NULL,
      connected INTEGER NOT NULL,
      told_at TEXT NOT NULL,
      event_id TEXT NOT NULL
    ) STRICT;
  `,
  fold(sql, events) {
    for (const event of events) {
      for (const [fullName, isConnected] of toldIn(event)) {
        sql.run`
          INSERT INTO connected_repositories
          VALUES (${repositoryKey(fullName)}, ${fullName}, ${isConnected ? 1 : 0},
            ${event.occurredAt}, ${event.id})
          ON CONFLICT DO UPDATE SET full_name = excluded.full_name, connected = excluded.connected,
            told_at = excluded.told_at, event_id = excluded.event_id
          WHERE (excluded.told_at, excluded.event_id) > (told_at, event_id)`;
      }
    }
  },
};

/** What a cloud run can clone, by name. */
export function connectedRepositoryNames(sql: Sql): string[] {
  const rows = sql.all<{ full_name: string }>`
    SELECT full_name FROM connected_repositories WHERE connected = 1 ORDER BY key`;
  return rows.map(({ full_name }) => full_name);
}

function toldIn(event: StoredEvent): [fullName: string, isConnected: boolean][] {
  switch (event.type) {
    case "quillmere.github.repository_connected":
      return [[event.payload.fullName, true]];
    case "quillmere.github.repository_removed":
      return [[event.payload.fullName, false]];
    case "quillmere.github.repository_renamed":
      return [
        [event.payload.from, false],
        [event.payload.fullName, true],
      ];
    default:
      return [];
  }
}
