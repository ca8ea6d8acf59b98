import type { WriteContext } from "../context.ts";
import { handlerOf } from "../routers/routers.ts";
import { appendAct } from "./acts.ts";
import { type Call, type Outcome, outcomeOf } from "./call.ts";
import { writeOnce } from "./done-writes.ts";
import type { Database } from "./sql.ts";

/** Answers a read out of the database. */
export function performRead<Answer>({ sql }: Database, call: Call): Answer {
  const { path, input, workspace, caller, now } = call;
  return handlerOf(path).run({ sql, workspace, caller, now }, input);
}

/** Does a write in a transaction of its own: events, read models and answer, or nothing of them. */
export function performWrite<Answer>(database: Database, call: Call): Answer {
  return database.transaction(() => write(database, call));
}

/**
 * Does several writes in one transaction, since each waits for the disk. One that fails takes back
 * its own work only.
 */
export function performWrites(database: Database, calls: readonly Call[]): Outcome[] {
  const outcome = outcomeOf(() =>
    database.transaction(() =>
      calls.map((call) => outcomeOf(() => database.step(() => write(database, call)))),
    ),
  );
  return outcome.kind === "answer" ? outcome.answer : calls.map(() => outcome);
}

function write<Answer>({ sql }: Database, call: Call): Answer {
  const { path, input, workspace, caller, now } = call;
  const context: WriteContext = {
    sql,
    workspace,
    caller,
    now,
    append: (type, payload, options) => appendAct(context, type, payload, options),
  };
  return writeOnce(sql, call, () => handlerOf(path).run<Answer>(context, input));
}
