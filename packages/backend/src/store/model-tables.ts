import { foldEvents, READ_MODELS } from "../read-models/models.ts";
import { eventsAfter, lastArrival } from "./event-log.ts";
import type { Database, Sql } from "./sql.ts";

/** By name: the models whose rows tell the whole log, with the version and shape of these rows. */
type WholeModels = Record<string, { version: number; tables: string } | undefined>;

/** Newest events by which the rows of an older version are tried. */
const TRIED = 500;

/**
 * Makes the tables of the read models. Rows of an older version stay: they answer, and new events are
 * folded into them, until `rebuildModels` has better ones. Where this code can make nothing of them,
 * the model starts empty and answers as it grows.
 */
export function prepareModels(database: Database): void {
  const { sql, transaction } = database;
  const whole = wholeModels(sql);
  const stale = staleModels(whole);
  try {
    transaction(() => makeTables(database, whole));
    if (stale.some((name) => whole[name])) tryOldRows(database);
  } catch {
    const usable = Object.entries(whole).filter(([name]) => !stale.includes(name));
    transaction(() => {
      for (const name of stale) drop(database, whole[name]?.tables ?? "");
      makeTables(database, Object.fromEntries(usable));
    });
  }
}

/** The models to fold anew: a changed one, and all after it, since they may read its rows. */
export function staleModels(whole: WholeModels): string[] {
  const models = Object.entries(READ_MODELS);
  const first = models.findIndex(([name, { version }]) => whole[name]?.version !== version);
  return first === -1 ? [] : models.slice(first).map(([name]) => name);
}

export function wholeModels(sql: Sql): WholeModels {
  const fact = sql.get<{ value: string }>`SELECT value FROM facts WHERE name = 'whole-models'`;
  return fact ? JSON.parse(fact.value) : {};
}

/** Notes that the rows of all models are of this version and tell the whole log. */
export function allModelsAreWhole(sql: Sql): void {
  const models = Object.entries(READ_MODELS);
  saveWhole(
    sql,
    Object.fromEntries(models.map(([name, { version, tables }]) => [name, { version, tables }])),
  );
}

/** Lets every model start empty at the next `prepareModels`. */
export function forgetModels(sql: Sql): void {
  saveWhole(sql, {});
}

export interface Made {
  kind: "TABLE" | "VIRTUAL TABLE" | "VIEW";
  name: string;
}

/** What a model's statements make. Indexes go with their tables. */
export function madeBy(tables: string): Made[] {
  const made = tables.matchAll(/CREATE (TABLE|VIRTUAL TABLE|VIEW) (\w+)/g);
  return [...made].map(([, kind, name = ""]) => {
    return { kind: kind === "TABLE" || kind === "VIEW" ? kind : "VIRTUAL TABLE", name };
  });
}

interface Column {
  name: string;
  type: string;
  /** Must have a value, and has none by itself. */
  needed: number;
}

/** A text index is read by its row numbers, so they count as a column. */
export function columnsOf(sql: Sql, { kind, name }: Made): Column[] {
  const columns = sql.all<Column>`
    SELECT '"' || name || '"' AS name, type, "notnull" AND dflt_value IS NULL AS needed
    FROM pragma_table_info(${name})`;
  return kind === "VIRTUAL TABLE" ? [{ name: "rowid", type: "", needed: 0 }, ...columns] : columns;
}

function makeTables(database: Database, whole: WholeModels): void {
  const { sql, exec } = database;
  const made: WholeModels = {};
  for (const [name, had] of Object.entries(whole)) {
    if (had && !READ_MODELS[name]) drop(database, had.tables);
  }
  for (const [name, { tables }] of Object.entries(READ_MODELS)) {
    const had = whole[name];
    if (!had) {
      drop(database, tables);
      exec(tables);
    } else if (had.tables === tables) {
      made[name] = had;
    } else {
      reshape(database, had.tables, tables);
      made[name] = { version: 0, tables };
    }
  }
  if (lastArrival(sql) === 0) allModelsAreWhole(sql);
  else saveWhole(sql, made);
}

/** Gives tables another shape with the rows that they hold. Columns that are new stay blank. */
function reshape(database: Database, from: string, into: string): void {
  const { sql, exec } = database;
  const had = new Map(madeBy(from).map((made) => [made.name, columnsOf(sql, made)]));
  const kept = madeBy(into).filter(({ kind, name }) => kind !== "VIEW" && had.has(name));
  for (const { name } of kept) {
    const columns = had.get(name)?.map((column) => `${column.name} AS ${column.name}`);
    exec(`CREATE TEMP TABLE had_${name} AS SELECT ${columns} FROM ${name}`);
  }
  drop(database, from);
  exec(into);
  for (const made of kept) {
    const before = new Set(had.get(made.name)?.map(({ name }) => name));
    const filled = columnsOf(sql, made).filter(({ name, needed }) => needed || before.has(name));
    const values = filled.map(({ name, type }) =>
      before.has(name) ? name : type === "INTEGER" ? "0" : "''",
    );
    exec(`
      INSERT INTO ${made.name} (${filled.map(({ name }) => name)})
        SELECT ${values} FROM had_${made.name};
      DROP TABLE had_${made.name}`);
  }
}

/** Folds the newest events once more and takes that back: it fails where old rows mean nothing. */
function tryOldRows({ sql, exec }: Database): void {
  const last = lastArrival(sql);
  const again = eventsAfter(sql, { after: last - TRIED, limit: TRIED }).map((event) => {
    return { ...event, id: `${event.id}~`, arrival: event.arrival + last };
  });
  exec("BEGIN IMMEDIATE");
  try {
    foldEvents(sql, again);
  } finally {
    exec("ROLLBACK");
  }
}

function drop({ exec }: Database, tables: string): void {
  for (const { kind, name } of madeBy(tables)) {
    exec(`DROP ${kind === "VIEW" ? "VIEW" : "TABLE"} IF EXISTS ${name}`);
  }
}

function saveWhole(sql: Sql, whole: WholeModels): void {
  sql.run`
    INSERT OR REPLACE INTO facts (name, value) VALUES ('whole-models', ${JSON.stringify(whole)})`;
}
