import { readdirSync } from "node:fs";
import { dirname, join } from "node:path";
import type { ReadContext } from "../read-context.ts";
import { openDatabase, type Sql } from "../store/sql.ts";

/**
 * Reads from the store of each workspace that pays with the same model key: on a computer all of them do. One
 * that cannot be read now is left out.
 */
export function fromPayingStores<Found>(
  { sql, workspace }: Pick<ReadContext, "sql" | "workspace">,
  read: (sql: Sql) => Found,
): Found[] {
  const own = read(sql);
  const file = sql.get<{ file: string }>`PRAGMA database_list`?.file;
  if (workspace.side === "hosted" || !file) return [own];
  const others = readdirSync(dirname(file))
    .map((name) => join(dirname(file), name))
    .filter((path) => path.endsWith(".db") && path !== file);
  return [own, ...others.flatMap((path) => readOther(path, read))];
}

function readOther<Found>(path: string, read: (sql: Sql) => Found): Found[] {
  try {
    const { sql, close } = openDatabase(path, "read");
    try {
      return [read(sql)];
    } finally {
      close();
    }
  } catch {
    return [];
  }
}
