import { DatabaseSync, type SQLInputValue, type StatementSync } from "node:sqlite";
import { explained } from "./damaged-file.ts";

/** Readers wait this long while the log of a killed writer is recovered. */
const BUSY_MS = 5000;

/**
 * Statements as tagged templates: every `${value}` becomes a bound parameter. The tables belong to
 * this package alone, so the shape of a row is taken as its caller states it.
 */
export interface Sql {
  get<Row>(text: TemplateStringsArray, ...values: SQLInputValue[]): Row | undefined;
  all<Row>(text: TemplateStringsArray, ...values: SQLInputValue[]): Row[];
  /** Rows one by one, for answers that stop early. */
  each<Row>(text: TemplateStringsArray, ...values: SQLInputValue[]): Iterable<Row>;
  run(text: TemplateStringsArray, ...values: SQLInputValue[]): Written;
}

interface Written {
  changes: number;
  lastInsertRowid: number;
}

export interface Database {
  sql: Sql;
  /** Runs statements without parameters: tables, pragmas. */
  exec(text: string): void;
  /** All of `work` is in the database, or nothing of it. */
  transaction<Result>(work: () => Result): Result;
  close(): void;
}

export function openDatabase(file: string, access: "read" | "write"): Database {
  const database = new DatabaseSync(file, { timeout: BUSY_MS });
  const exec = (text: string) => {
    try {
      database.exec(text);
    } catch (error) {
      throw explained(error, file);
    }
  };
  exec("PRAGMA cache_size = -32000");
  if (access === "read") {
    exec("PRAGMA query_only = ON");
  } else {
    exec("PRAGMA journal_mode = WAL");
    exec("PRAGMA synchronous = FULL");
    // In pages of 4 KiB. An import writes many pages again and again: copy them over less often.
    exec("PRAGMA wal_autocheckpoint = 8000");
  }
  return {
    sql: taggedStatements(database, file),
    exec,
    transaction: (work) => all(database, work),
    close: () => database.close(),
  };
}

/** Every text in the code is prepared once, and known again by its list of strings. */
function taggedStatements(database: DatabaseSync, file: string): Sql {
  const known = new Map<TemplateStringsArray, StatementSync>();
  const prepared = (text: TemplateStringsArray) => {
    const statement = known.get(text) ?? database.prepare(text.join("?"));
    known.set(text, statement);
    return statement;
  };
  const method =
    (name: "get" | "all" | "iterate" | "run") =>
    (text: TemplateStringsArray, ...values: SQLInputValue[]) => {
      try {
        const statement = prepared(text);
        return Reflect.apply(statement[name], statement, values);
      } catch (error) {
        throw explained(error, file);
      }
    };
  const iterate = method("iterate");
  const each: Sql["each"] = function* (text, ...values) {
    try {
      yield* iterate(text, ...values);
    } catch (error) {
      throw explained(error, file);
    }
  };
  return { get: method("get"), all: method("all"), each, run: method("run") };
}

function all<Result>(database: DatabaseSync, work: () => Result): Result {
  database.exec("BEGIN IMMEDIATE");
  try {
    const result = work();
    database.exec("COMMIT");
    return result;
  } catch (error) {
    if (database.isTransaction) database.exec("ROLLBACK");
    throw error;
  }
}
