import type { WriteContext } from "../context.ts";
import { handlerOf } from "../routers/routers.ts";
import { appendAct } from "./acts.ts";
import type { Call } from "./call.ts";
import { writeOnce } from "./done-writes.ts";
import type { Database } from "./sql.ts";

/** Answers a read out of the database. */
export function performRead<Answer>({ sql }: Database, call: Call): Answer {
  const { path, input, workspace, caller, now } = call;
  return handlerOf(path).run({ sql, workspace, caller, now }, input);
}

/** Does a write in one transaction: events, read models and answer, or nothing of them. */
export function performWrite<Answer>(database: Database, call: Call): Answer {
  const { sql } = database;
  const { path, input, workspace, caller, now } = call;
  const context: WriteContext = {
    sql,
    workspace,
    caller,
    now,
    append: (type, payload, options) => appendAct(context, type, payload, options),
  };
  return database.transaction(() =>
    writeOnce(sql, call, () => handlerOf(path).run<Answer>(context, input)),
  );
}
