import type { Database, Sql } from "./sql.ts";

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

/**
 * Gives tables another shape, or their first one, with the rows that they hold. A column keeps its
 * values under the same name; one that is new stays blank.
 */
export function reshape(database: Database, from: string, into: string): void {
  const { sql, exec } = database;
  const had = new Map(madeBy(from).map((made) => [made.name, columnsOf(sql, made)]));
  const kept = madeBy(into).filter(({ kind, name }) => kind !== "VIEW" && had.get(name)?.length);
  for (const { name } of kept) {
    const columns = had.get(name)?.map((column) => `${column.name} AS ${column.name}`);
    exec(`CREATE TEMP TABLE had_${name} AS SELECT ${columns} FROM ${name}`);
  }
  dropTables(database, from);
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

export function dropTables({ exec }: Database, tables: string): void {
  for (const { kind, name } of madeBy(tables)) {
    exec(`DROP ${kind === "VIEW" ? "VIEW" : "TABLE"} IF EXISTS ${name}`);
  }
}
