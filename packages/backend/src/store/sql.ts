import { DatabaseSync, type SQLInputValue, type StatementSync } from "node:sqlite";
import { explained } from "./file-trouble.ts";

/** Readers wait this long while the log of a killed writer is recovered. */
const BUSY_MS = 5000;

/**
 * Statements as tagged templates: every `${value}` becomes a bound parameter, and every `SqlPart` a
 * part of the statement. The tables belong to this package alone, so the shape of a row is taken as
 * its caller states it.
 */
export interface Sql {
  get<Row>(text: TemplateStringsArray, ...values: SqlValue[]): Row | undefined;
  all<Row>(text: TemplateStringsArray, ...values: SqlValue[]): Row[];
  /** Rows one by one, for answers that stop early. */
  each<Row>(text: TemplateStringsArray, ...values: SqlValue[]): Iterable<Row>;
  run(text: TemplateStringsArray, ...values: SqlValue[]): Written;
}

type SqlValue = SQLInputValue | SqlPart;

/** Words that several statements share, with their own values. */
export interface SqlPart {
  words: TemplateStringsArray;
  values: SQLInputValue[];
}

/** Writes a `SqlPart`, as the methods of `Sql` do whole statements. */
export function part(words: TemplateStringsArray, ...values: SQLInputValue[]): SqlPart {
  return { words, values };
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

/** `reworded` gives each statement its last form, as for tables that have another name for a while. */
export function openDatabase(
  file: string,
  access: "read" | "write",
  reworded = (text: string) => text,
): Database {
  const database = new DatabaseSync(file, { timeout: BUSY_MS });
  const exec = (text: string) => {
    try {
      database.exec(text);
    } catch (error) {
      throw explained(error, file);
    }
  };
  closedOnFailure(database, () => {
    if (access === "read") exec("PRAGMA query_only = ON");
    else setUpWriter(exec);
  });
  return {
    sql: taggedStatements(database, file, reworded),
    exec,
    transaction: (work) => {
      try {
        return all(database, work);
      } catch (error) {
        throw explained(error, file);
      }
    },
    close: () => database.close(),
  };
}

function setUpWriter(exec: Database["exec"]): void {
  exec("PRAGMA journal_mode = WAL");
  exec("PRAGMA synchronous = FULL");
  // What is deleted is gone: people's secrets stand here until their agent has them.
  exec("PRAGMA secure_delete = ON");
  // In KiB, twice the default. What is not kept is found in the system's own cache.
  exec("PRAGMA cache_size = -4000");
  // In pages of 4 KiB. An import writes many pages again and again: copy them over less often.
  exec("PRAGMA wal_autocheckpoint = 8000");
}

/** Windows moves no file that is open, and a damaged one is for the person to move away. */
export function closedOnFailure(database: Pick<Database, "close">, prepare: () => void): void {
  try {
    prepare();
  } catch (error) {
    database.close();
    throw error;
  }
}

/** Every text in the code is prepared once, and known again by its list of strings. */
function taggedStatements(
  database: DatabaseSync,
  file: string,
  reworded: (text: string) => string,
): Sql {
  const known = new Map<TemplateStringsArray | string, StatementSync>();
  const prepare = (key: TemplateStringsArray | string, text: string) => {
    const statement = database.prepare(reworded(text));
    known.set(key, statement);
    return statement;
  };
  const method =
    (name: "get" | "all" | "iterate" | "run") =>
    (text: TemplateStringsArray, ...values: SqlValue[]) => {
      try {
        // Few statements have parts, and an import runs the others a hundred thousand times.
        const hasParts = values.some(isPart);
        const key = hasParts ? textWithParts(text, values) : text;
        const statement = known.get(key) ?? prepare(key, textWithParts(text, values));
        const bound = hasParts
          ? values.flatMap((value) => (isPart(value) ? value.values : value))
          : values;
        return Reflect.apply(statement[name], statement, bound);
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

function isPart(value: SqlValue): value is SqlPart {
  return typeof value === "object" && value !== null && "words" in value;
}

/**
 * SQLite looks at bare parameters when it plans how to sort, and then plans anew at each call, which
 * takes longer than most answers. With a sign before them they are the same values, but not looked at.
 */
const PARAMETER = "+?";

function textWithParts(text: TemplateStringsArray, values: readonly SqlValue[]): string {
  const between = values.map((value) => (isPart(value) ? value.words.join(PARAMETER) : PARAMETER));
  return text.map((words, place) => words + (between[place] ?? "")).join("");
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
