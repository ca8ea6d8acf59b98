import type { ProviderUser } from "@quillmere/schema/events/trackers.ts";
import { trackerPersonId } from "../entity-ids.ts";
import type { Sql } from "../store/sql.ts";
import type { ReadModel } from "./read-model.ts";

/** The people of trackers, and who they are here, as far as somebody said so. A name alone tells nothing. */
export const trackerPeople: ReadModel = {
  version: 2,
  tables: `
    CREATE TABLE tracker_people (
      person_id TEXT PRIMARY KEY,
      name TEXT NOT NULL,
      named_at TEXT NOT NULL
    ) STRICT;
    CREATE TABLE merged_people (
      person_id TEXT PRIMARY KEY,
      principal_id TEXT NOT NULL
    ) STRICT;
  `,
  fold(sql, events) {
    for (const { type, payload, actor, occurredAt, id } of events) {
      const at = `${occurredAt} ${id}`;
      if (type === "quillmere.tracker.issue_synced") {
        if (payload.assignee) savePerson(sql, payload.provider, payload.assignee, at);
      } else if (type === "quillmere.tracker.connection_created" && payload.viewer) {
        merge(sql, trackerPersonId(payload.provider, payload.viewer.id), actor.id);
      } else if (type === "quillmere.principal.merged") {
        merge(sql, payload.fromPrincipalId, payload.intoPrincipalId);
      }
    }
  },
};

/** People of trackers who are nobody of the workspace yet: their names by their ids here. */
export function unmergedPeople(sql: Sql): Map<string, string> {
  const rows = sql.all<{ person_id: string; name: string }>`
    SELECT person_id, name FROM tracker_people
    WHERE person_id NOT IN (SELECT person_id FROM merged_people)`;
  return new Map(rows.map(({ person_id, name }) => [person_id, name]));
}

function savePerson(sql: Sql, provider: string, user: ProviderUser, at: string): void {
  if (!user.displayName) return;
  sql.run`
    INSERT INTO tracker_people
    VALUES (${trackerPersonId(provider, user.id)}, ${user.displayName}, ${at})
    ON CONFLICT DO UPDATE SET name = excluded.name, named_at = excluded.named_at
    WHERE excluded.named_at > named_at AND excluded.name <> name`;
}

function merge(sql: Sql, personId: string, principalId: string): void {
  sql.run`INSERT OR REPLACE INTO merged_people VALUES (${personId}, ${principalId})`;
}
