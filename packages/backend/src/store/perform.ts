import type { WriteContext } from "../context.ts";
import { foldEvents } from "../read-models/models.ts";
import { handlerOf } from "../routers/routers.ts";
import { appendAct } from "./acts.ts";
import { type Call, type Outcome, outcomeOf } from "./call.ts";
import { writeOnce } from "./done-writes.ts";
import type { StoredEvent } from "./event-log.ts";
import type { Database } from "./sql.ts";

/** Answers a read out of the database. */
export function performRead<Answer>({ sql }: Database, call: Call): Answer {
  const { path, input, workspace, caller, now } = call;
  return handlerOf(path).run({ sql, workspace, caller, now }, input);
}

/** Does a write in a transaction of its own: events, read models and answer, or nothing of them. */
export function performWrite<Answer>(database: Database, call: Call): Answer {
  const foldNow = (added: readonly StoredEvent[]) => foldEvents(database.sql, added);
  return database.transaction(() => write(database, call, foldNow));
}

/**
 * Does several writes in one transaction, since each waits for the disk. When one fails they are done
 * again one by one, so that it takes back its own work only.
 */
export function performWrites(database: Database, calls: readonly Call[]): Outcome[] {
  const together = outcomeOf(() => database.transaction(() => writeAll(database, calls)));
  if (together.kind === "answer") {
    return together.answer.map((answer) => ({ kind: "answer", answer }));
  }
  if (calls.length === 1) return [together];
  return calls.map((call) => outcomeOf(() => performWrite(database, call)));
}

/** The read models are brought up to date once for all that a person's capture hands in. */
function writeAll(database: Database, calls: readonly Call[]): unknown[] {
  let unfolded: StoredEvent[] = [];
  const foldAll = () => {
    foldEvents(database.sql, unfolded);
    unfolded = [];
  };
  const answers = calls.map((call, place) => {
    if (!isMoreCapture(call, calls[place - 1])) foldAll();
    return write(database, call, (added) => unfolded.push(...added));
  });
  foldAll();
  return answers;
}

/** True of a call whose checks come out the same whether or not the one before has been folded. */
function isMoreCapture(call: Call, before: Call | undefined): boolean {
  return (
    isCapture(call) &&
    before !== undefined &&
    isCapture(before) &&
    before.caller.principalId === call.caller.principalId
  );
}

function isCapture({ path, input }: Call): boolean {
  const { from }: Record<string, unknown> = Object(input);
  return path === "log.append" && from === "capture";
}

function write<Answer>(
  { sql }: Database,
  call: Call,
  foldLater: WriteContext["foldLater"],
): Answer {
  const { path, input, workspace, caller, now } = call;
  const context: WriteContext = {
    sql,
    workspace,
    caller,
    now,
    append: (type, payload, options) => appendAct(context, type, payload, options),
    foldLater,
  };
  return writeOnce(sql, call, () => handlerOf(path).run<Answer>(context, input));
}
