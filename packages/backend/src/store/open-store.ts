import { LOG_TABLES, renameActor } from "./event-log.ts";
import { KEPT_TABLES } from "./kept-tables.ts";
import { forgetModels, prepareModels } from "./model-tables.ts";
import { type Database, openDatabase } from "./sql.ts";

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
    // Rows under the old id would refuse the person what is theirs.
    if (moved > 0) forgetModels(sql);
  });
  prepareModels(database);
  return database;
}
