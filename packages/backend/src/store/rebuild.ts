import { foldEvents, READ_MODELS } from "../read-models/models.ts";
import {
  eventsAfter,
  eventsOfSession,
  eventsOutsideSessions,
  lastArrival,
  type StoredEvent,
} from "./event-log.ts";
import { saveWholeModels, staleModels, wholeModels } from "./model-tables.ts";
import { type Database, openDatabase } from "./sql.ts";
import { columnsOf, madeBy } from "./table-shapes.ts";

/** Events folded in one transaction; between two of them the writer takes other work. */
const SLICE = 500;

/**
 * Folds the log anew for models that changed, slice by slice. Where older rows answer meanwhile, the
 * new ones grow in temporary tables, which hide the others from this connection alone and vanish with
 * it; once they are whole they take over in one step. A model without older rows grows in its place.
 */
export function* rebuildModels(file: string, { sql }: Database): Generator<void> {
  const whole = wholeModels(sql);
  const stale = staleModels(whole);
  if (stale.length === 0) return;
  const replaced = stale.filter((name) => whole[name]);
  const until = lastArrival(sql);
  const builder = openDatabase(file, "write");
  try {
    for (const name of replaced) builder.exec(temporary(tablesOf(name)));
    yield* foldUntil(builder, until, stale);
    const folded = replaced.length > 0 ? yield* catchUp(builder, until, replaced) : until;
    builder.transaction(() => {
      foldEvents(builder.sql, eventsAfter(sql, { after: folded, limit: SLICE }), replaced);
      for (const name of replaced) takeOver(builder, tablesOf(name));
      saveWholeModels(builder.sql);
    });
  } finally {
    builder.close();
  }
}

/**
 * What belongs to no session comes first, then one session after the other, the newest first: lists
 * that grow are whole where people look.
 */
function* foldUntil(
  { sql, transaction }: Database,
  until: number,
  names: readonly string[],
): Generator<void> {
  const sessions = sql.all<{ session_id: string }>`
    SELECT session_id FROM events WHERE session_id IS NOT NULL
    GROUP BY session_id ORDER BY max(arrival) DESC`;
  const readers = [
    (after: number) => eventsOutsideSessions(sql, { after, limit: SLICE }),
    ...sessions.map(
      ({ session_id: id }) =>
        (after: number) =>
          eventsOfSession(sql, id, { after, limit: SLICE }),
    ),
  ];
  for (const readSlice of readers) {
    let slice: StoredEvent[] = [];
    do {
      slice = readSlice(slice.at(-1)?.arrival ?? 0).filter(({ arrival }) => arrival <= until);
      if (slice.length > 0) transaction(() => foldEvents(sql, slice, names));
      yield;
    } while (slice.length === SLICE);
  }
}

/** What arrived since then: more at each turn than came in the last, but for less than a slice. */
function* catchUp(
  { sql, transaction }: Database,
  until: number,
  names: readonly string[],
): Generator<void, number> {
  let folded = until;
  let seen = lastArrival(sql);
  for (let last = lastArrival(sql); last - folded > SLICE; last = lastArrival(sql)) {
    const enough = folded + last - seen;
    seen = last;
    do {
      const slice = eventsAfter(sql, { after: folded, limit: SLICE });
      transaction(() => foldEvents(sql, slice, names));
      folded = slice.at(-1)?.arrival ?? last;
    } while (folded <= enough && folded < last);
    yield;
  }
  return folded;
}

function takeOver({ sql, exec }: Database, tables: string): void {
  for (const made of madeBy(tables).filter(({ kind }) => kind !== "VIEW")) {
    const columns = columnsOf(sql, made).map(({ name }) => name);
    exec(`
      DELETE FROM main.${made.name};
      INSERT INTO main.${made.name} (${columns}) SELECT ${columns} FROM temp.${made.name}`);
  }
}

function temporary(tables: string): string {
  return tables.replaceAll(/(CREATE (?:TABLE|VIRTUAL TABLE|VIEW)) /g, "$1 temp.");
}

function tablesOf(name: string): string {
  return READ_MODELS[name]?.tables ?? "";
}
