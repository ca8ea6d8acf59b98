import { LOG_TABLES, renameActor } from "./event-log.ts";
import { FACTS_TABLE, factOf, saveFact } from "./facts.ts";
import { KEPT_TABLES } from "./kept-tables.ts";
import { prepareModels, saveWholeModels } from "./model-tables.ts";
import { type Database, openDatabase } from "./sql.ts";
import { reshape } from "./table-shapes.ts";

/** One person under an old and a new id. */
export interface Renamed {
  from: string;
  into: string;
}

/** Opens a store for its one writer, and makes or renews its tables. */
export function openStore(file: string, renamed: readonly Renamed[] = []): Database {
  const database = openDatabase(file, "write");
  database.exec(LOG_TABLES);
  database.exec(FACTS_TABLE);
  const { sql } = database;
  database.transaction(() => {
    const kept = factOf(sql, "kept-tables");
    if (kept !== KEPT_TABLES) {
      reshape(database, kept ?? KEPT_TABLES, KEPT_TABLES);
      saveFact(sql, "kept-tables", KEPT_TABLES);
    }
    const moved = renamed.filter((person) => renameActor(sql, person)).length;
    // Rows under the old id would refuse the person what is theirs.
    if (moved > 0) saveWholeModels(sql, {});
  });
  prepareModels(database);
  return database;
}
