import type { Sql } from "./sql.ts";

/** What the store knows of itself. */
export const FACTS_TABLE = `
  CREATE TABLE IF NOT EXISTS facts (name TEXT PRIMARY KEY, value TEXT NOT NULL) STRICT;
`;

export function factOf(sql: Sql, name: string): string | undefined {
  return sql.get<{ value: string }>`SELECT value FROM facts WHERE name = ${name}`?.value;
}

export function saveFact(sql: Sql, name: string, value: string): void {
  sql.run`INSERT OR REPLACE INTO facts (name, value) VALUES (${name}, ${value})`;
}
