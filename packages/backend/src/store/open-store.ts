import { MODEL_TABLES, MODELS_VERSION } from "../read-models/models.ts";
import { LOG_TABLES, lastArrival } from "./event-log.ts";
import { KEPT_TABLES } from "./kept-tables.ts";
import { type Database, openDatabase, type Sql } from "./sql.ts";

/** Opens a store for its one writer, and makes or renews its tables. */
export function openStore(file: string): Database {
  const database = openDatabase(file, "write");
  database.exec(LOG_TABLES);
  database.exec(KEPT_TABLES);
  const { sql } = database;
  if (factOf(sql, "models") !== MODELS_VERSION) database.transaction(() => clearModels(database));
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
  for (const table of known) exec(`DROP TABLE IF EXISTS "${table}"`);
  for (const tables of MODEL_TABLES) exec(tables);
  saveFact(sql, "model-tables", JSON.stringify(MODEL_TABLES.flatMap(tableNames)));
  const last = lastArrival(sql);
  if (last === 0) saveFact(sql, "models", MODELS_VERSION);
  else saveFact(sql, "rebuild-until", String(last));
}

function tableNames(statements: string): string[] {
  return [...statements.matchAll(/CREATE (?:VIRTUAL )?TABLE (\w+)/g)].map(([, name = ""]) => name);
}

function factOf(sql: Sql, name: string): string | undefined {
  return sql.get<{ value: string }>`SELECT value FROM facts WHERE name = ${name}`?.value;
}

function saveFact(sql: Sql, name: string, value: string): void {
  sql.run`INSERT OR REPLACE INTO facts (name, value) VALUES (${name}, ${value})`;
}
