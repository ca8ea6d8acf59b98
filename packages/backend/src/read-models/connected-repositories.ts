import type { PayloadOf } from "@quillmere/schema/events/types.ts";
import { repositoryKey } from "@quillmere/schema/repository.ts";
import type { StoredEvent } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import type { ReadModel } from "./read-model.ts";

/** One thing that is known of a repository on GitHub; the latest word on it holds. */
type Fact = "came" | "stands" | "mark";

/** Where a repository stands. One that is "gone" has another name now. */
type Standing = "connected" | "added" | "removed" | "gone";

/** The workspace's repositories on GitHub, and the accounts that its app is installed on. */
export const connectedRepositories: ReadModel = {
  version: 2,
  tables: `
    CREATE TABLE github_facts (
      key TEXT NOT NULL,
      fact TEXT NOT NULL,
      full_name TEXT NOT NULL,
      standing TEXT,
      told TEXT NOT NULL,
      told_at TEXT NOT NULL,
      event_id TEXT NOT NULL,
      PRIMARY KEY (key, fact)
    ) STRICT, WITHOUT ROWID;

    CREATE TABLE github_installations (
      installation_id INTEGER PRIMARY KEY,
      payload TEXT NOT NULL,
      told_at TEXT NOT NULL
    ) STRICT;
  `,
  fold(sql, events) {
    for (const event of events) {
      if (event.type === "quillmere.github.installation_connected") {
        sql.run`
          INSERT INTO github_installations
          VALUES (${event.payload.installationId}, ${JSON.stringify(event.payload)},
            ${event.occurredAt})
          ON CONFLICT DO UPDATE SET payload = excluded.payload, told_at = excluded.told_at
          WHERE excluded.told_at > told_at`;
      }
      const told = { payload: event.payload, by: event.actor.id, at: event.occurredAt };
      for (const [fullName, fact, standing = null] of toldIn(event)) {
        sql.run`
          INSERT INTO github_facts
          VALUES (${repositoryKey(fullName)}, ${fact}, ${fullName}, ${standing},
            ${JSON.stringify(told)}, ${event.occurredAt}, ${event.id})
          ON CONFLICT DO UPDATE SET full_name = excluded.full_name, standing = excluded.standing,
            told = excluded.told, told_at = excluded.told_at, event_id = excluded.event_id
          WHERE (excluded.told_at, excluded.event_id) > (told_at, event_id)`;
      }
    }
  },
};

function toldIn(event: StoredEvent): [fullName: string, fact: Fact, standing?: Standing][] {
  switch (event.type) {
    case "quillmere.github.repository_connected":
      return bothOf(event.payload.fullName, "connected");
    case "quillmere.github.repository_added":
      return bothOf(event.payload.fullName, "added");
    case "quillmere.github.repository_removed":
      return [[event.payload.fullName, "stands", "removed"]];
    case "quillmere.github.repository_renamed":
      return [
        [event.payload.from, "stands", "gone"],
        [event.payload.fullName, "stands", "connected"],
      ];
    case "quillmere.github.repository_marked":
      return [[event.payload.fullName, "mark"]];
    default:
      return [];
  }
}

const bothOf = (fullName: string, standing: Standing): [string, Fact, Standing][] => [
  [fullName, "came", standing],
  [fullName, "stands", standing],
];

/** What an event said, by whom and when. */
interface Told<Payload> {
  payload: Payload;
  by: string;
  at: string;
}

type Came = Partial<PayloadOf<"quillmere.github.repository_connected">> &
  Partial<PayloadOf<"quillmere.github.repository_added">>;

export interface KnownRepository {
  fullName: string;
  standing: Standing;
  /** The event that connected it. A repository that was only renamed has none under its new name. */
  came?: Told<Came>;
  /** The event that brought it to its `standing`. */
  stands: Told<Partial<PayloadOf<"quillmere.github.repository_removed">> & { from?: string }>;
  mark?: Told<PayloadOf<"quillmere.github.repository_marked">>;
}

/** Every repository that GitHub or a member ever named, by name. */
export function repositoriesOnGitHub(sql: Sql): KnownRepository[] {
  const rows = sql.all<{ fullName: string; standing: Standing } & Record<Fact, string | null>>`
    SELECT stands.full_name AS fullName, stands.standing, stands.told AS stands,
      came.told AS came, mark.told AS mark
    FROM github_facts AS stands
    LEFT JOIN github_facts AS came ON came.key = stands.key AND came.fact = 'came'
    LEFT JOIN github_facts AS mark ON mark.key = stands.key AND mark.fact = 'mark'
    WHERE stands.fact = 'stands' ORDER BY stands.key`;
  return rows.map(({ came, mark, stands, ...row }) => ({
    ...row,
    stands: JSON.parse(stands ?? ""),
    ...(came && { came: JSON.parse(came) }),
    ...(mark && { mark: JSON.parse(mark) }),
  }));
}

export function installations(sql: Sql): PayloadOf<"quillmere.github.installation_connected">[] {
  const rows = sql.all<{ payload: string }>`
    SELECT payload FROM github_installations ORDER BY installation_id`;
  return rows.map(({ payload }) => JSON.parse(payload));
}

/** What a cloud run can clone, by name. */
export function connectedRepositoryNames(sql: Sql): string[] {
  const rows = sql.all<{ full_name: string }>`
    SELECT full_name FROM github_facts
    WHERE fact = 'stands' AND standing = 'connected' ORDER BY key`;
  return rows.map(({ full_name }) => full_name);
}
