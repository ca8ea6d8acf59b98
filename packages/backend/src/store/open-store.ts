import { LOG_TABLES, type Renamed, renameActor } from "./event-log.ts";
import { FACTS_TABLE, factOf, saveFact } from "./facts.ts";
import { KEPT_TABLES } from "./kept-tables.ts";
import { prepareModels, renameInModels } from "./model-tables.ts";
import { closedOnFailure, type Database, openDatabase } from "./sql.ts";
import { reshape } from "./table-shapes.ts";

/** Opens a store for its one writer, and makes or renews its tables. */
export function openStore(file: string, renamed: readonly Renamed[] = []): Database {
  const database = openDatabase(file, "write");
  closedOnFailure(database, () => makeTables(database, renamed));
  return database;
}

function makeTables(database: Database, renamed: readonly Renamed[]): void {
  database.exec(LOG_TABLES);
  database.exec(FACTS_TABLE);
  const { sql } = database;
  database.transaction(() => {
    const kept = factOf(sql, "kept-tables");
    if (kept !== KEPT_TABLES) {
      reshape(database, kept ?? KEPT_TABLES, KEPT_TABLES);
      saveFact(sql, "kept-tables", KEPT_TABLES);
    }
    for (const person of renamed) {
      if (renameActor(sql, person)) renameInModels(database, person);
    }
  });
  prepareModels(database);
}
