import { isDeepStrictEqual } from "node:util";
import { foldEvents, READ_MODELS } from "../read-models/models.ts";
import type { ReadModel } from "../read-models/read-model.ts";
import { eventsAfter, lastArrival, type Renamed } from "./event-log.ts";
import { factOf, saveFact } from "./facts.ts";
import type { Database, Sql } from "./sql.ts";
import { columnsOf, dropTables, madeBy, reshape } from "./table-shapes.ts";

/** By name: the models whose rows tell the whole log, with the version and shape of these rows. */
type WholeModels = Record<string, { version: number; tables: string } | undefined>;

const CURRENT: WholeModels = Object.fromEntries(
  Object.entries(READ_MODELS).map(([name, { version, tables }]) => [name, { version, tables }]),
);

/** Newest events by which the rows of an older version are tried. */
const TRIED = 500;

/**
 * Makes the tables of the read models. Rows of an older version stay: they answer, and new events are
 * folded into them, until `rebuildModels` has better ones. A model that can make nothing of its rows
 * starts empty and answers as it grows.
 */
export function prepareModels(database: Database): void {
  const { sql, transaction } = database;
  const whole = withTables(sql, wholeModels(sql));
  if (isDeepStrictEqual(whole, CURRENT)) return;
  const stale = staleModels(whole);
  try {
    transaction(() => makeTables(database, whole));
  } catch {
    startEmpty(database, whole, stale);
  }
  const made = wholeModels(sql);
  const isTried = stale.some((name) => made[name]);
  const unusable = isTried ? unusableModels(database) : [];
  const broken = unusable.filter((name) => stale.includes(name));
  if (broken.length > 0) startEmpty(database, made, broken);
}

function startEmpty(database: Database, had: WholeModels, names: readonly string[]): void {
  const usable = Object.entries(had).filter(([name]) => !names.includes(name));
  database.transaction(() => {
    for (const name of names) dropTables(database, had[name]?.tables ?? "");
    makeTables(database, Object.fromEntries(usable));
  });
}

/** Without the models that have lost a table, as when a damaged file was mended by hand. */
function withTables(sql: Sql, whole: WholeModels): WholeModels {
  const names = new Set(
    sql.all<{ name: string }>`SELECT name FROM sqlite_schema`.map(({ name }) => name),
  );
  const isThere = ({ tables }: { tables: string }) =>
    madeBy(tables).every(({ kind, name }) => kind === "VIEW" || names.has(name));
  return Object.fromEntries(Object.entries(whole).filter(([, had]) => had && isThere(had)));
}

/** The models to fold anew: those that changed, and whichever read their rows. */
export function staleModels(whole: WholeModels): string[] {
  const stale = new Set<ReadModel>();
  const names = Object.entries(READ_MODELS).map(([name, model]) => {
    const readsStale = model.reads?.some((read) => stale.has(read));
    if (!readsStale && isDeepStrictEqual(whole[name], CURRENT[name])) return [];
    stale.add(model);
    return name;
  });
  return names.flat();
}

export function wholeModels(sql: Sql): WholeModels {
  return JSON.parse(factOf(sql, "whole-models") ?? "{}");
}

/** False while a model that began empty still grows: its newest rows are there first. */
export function isWhole(sql: Sql, name: string): boolean {
  return wholeModels(sql)[name] !== undefined;
}

/** Old rows name a person by their new id at once: what is theirs stays open to them. */
export function renameInModels({ sql, exec }: Database, { from, into }: Renamed): void {
  const [old, fresh] = [from, into].map((id) => `'${id.replaceAll("'", "''")}'`);
  const whole = Object.entries(wholeModels(sql)).flatMap(([name, had]) =>
    had ? [{ name, ...had }] : [],
  );
  for (const made of whole.flatMap(({ tables }) => madeBy(tables))) {
    if (made.kind !== "TABLE") continue;
    for (const { name } of columnsOf(sql, made).filter(({ type }) => type === "TEXT")) {
      exec(`
        UPDATE OR REPLACE ${made.name} SET ${name} = replace(${name}, ${old}, ${fresh})
        WHERE instr(${name}, ${old})`);
    }
  }
  saveWholeModels(
    sql,
    Object.fromEntries(whole.map(({ name, tables }) => [name, { version: 0, tables }])),
  );
}

/** Notes that the rows of these models tell the whole log: of all of them, once they are rebuilt. */
export function saveWholeModels(sql: Sql, whole = CURRENT): void {
  saveFact(sql, "whole-models", JSON.stringify(whole));
}

function makeTables(database: Database, whole: WholeModels): void {
  const { sql } = database;
  const made: WholeModels = {};
  for (const [name, had] of Object.entries(whole)) {
    if (had && !READ_MODELS[name]) dropTables(database, had.tables);
  }
  for (const [name, { tables }] of Object.entries(READ_MODELS)) {
    const had = whole[name];
    if (!had) {
      dropTables(database, tables);
      database.exec(tables);
    } else if (had.tables === tables) {
      made[name] = had;
    } else {
      reshape(database, had.tables, tables);
      made[name] = { version: 0, tables };
    }
  }
  saveWholeModels(sql, lastArrival(sql) === 0 ? CURRENT : made);
}

/** Folds the newest events once more and takes that back: it fails where old rows mean nothing. */
function unusableModels({ sql, exec }: Database): string[] {
  const last = lastArrival(sql);
  const again = eventsAfter(sql, { after: last - TRIED, limit: TRIED }).map((event) => {
    return { ...event, id: `${event.id}~`, arrival: event.arrival + last };
  });
  exec("BEGIN IMMEDIATE");
  const failed = Object.keys(READ_MODELS).filter((name) => {
    try {
      foldEvents(sql, again, [name]);
      return false;
    } catch {
      return true;
    }
  });
  exec("ROLLBACK");
  return failed;
}
