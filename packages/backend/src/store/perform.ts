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
 * Does several writes in one transaction, since each waits for the disk. When one fails they are done
 * again one by one, so that it takes back its own work only.
 */
export function performWrites(database: Database, calls: readonly Call[]): Outcome[] {
  const together = outcomeOf(() =>
    database.transaction(() => calls.map((call) => write(database, call))),
  );
  if (together.kind === "answer") {
    return together.answer.map((answer) => ({ kind: "answer", answer }));
  }
  if (calls.length === 1) return [together];
  return calls.map((call) => outcomeOf(() => performWrite(database, call)));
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
