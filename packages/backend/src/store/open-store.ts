import { MODEL_TABLES, MODELS_VERSION } from "../read-models/models.ts";
import { LOG_TABLES, lastArrival, renameActor } from "./event-log.ts";
import { KEPT_TABLES } from "./kept-tables.ts";
import { type Database, openDatabase, type Sql } from "./sql.ts";

/** One person under an old and a new id. */
export interface Renamed {
  from: string;
  into: string;
}

/** Opens a store for its one writer, and makes or renews its tables. */
export function openStore(file: string, renamed: readonly Renamed[] = []): Database {
  const database = openDatabase(file, "write");
  database.exec(LOG_TABLES);
  database.exec(KEPT_TABLES);
  const { sql } = database;
  database.transaction(() => {
    const moved = renamed.filter((person) => renameActor(sql, person)).length;
    if (moved > 0 || factOf(sql, "models") !== MODELS_VERSION) clearModels(database);
  });
  return database;
}

/** The last event that the read models still have to catch up with after a change of their shape. */
export function rebuildTarget(sql: Sql): number {
  return Number(factOf(sql, "rebuild-until") ?? 0);
}

export function rebuildDone(sql: Sql): void {
  saveFact(sql, "models", MODELS_VERSION);
  sql.run`DELETE FROM facts WHERE name = 'rebuild-until'`;
}

/**
 * Starts the read models anew. New events are folded into them at once, old ones by the rebuild;
 * the version is noted when that is done, so that a rebuild which was cut off begins again.
 */
function clearModels(database: Database): void {
  const { sql, exec } = database;
  const known: string[] = JSON.parse(factOf(sql, "model-tables") ?? "[]");
  for (const made of known) exec(`DROP ${made}`);
  for (const tables of MODEL_TABLES) exec(tables);
  saveFact(sql, "model-tables", JSON.stringify(MODEL_TABLES.flatMap(madeBy)));
  const last = lastArrival(sql);
  if (last === 0) saveFact(sql, "models", MODELS_VERSION);
  else saveFact(sql, "rebuild-until", String(last));
}

/** As "TABLE name" and "VIEW name"; a table's indexes go with it. */
function madeBy(statements: string): string[] {
  const made = statements.matchAll(/CREATE (?:VIRTUAL )?(TABLE|VIEW) (\w+)/g);
  return [...made].map(([, kind, name]) => `${kind} ${name}`);
}

function factOf(sql: Sql, name: string): string | undefined {
  return sql.get<{ value: string }>`SELECT value FROM facts WHERE name = ${name}`?.value;
}

function saveFact(sql: Sql, name: string, value: string): void {
  sql.run`INSERT OR REPLACE INTO facts (name, value) VALUES (${name}, ${value})`;
}
