import { PROCEDURES } from "../routers/procedures.ts";
import type { Call } from "./call.ts";
import type { Sql } from "./sql.ts";

const KEPT_MS = 30 * 24 * 60 * 60 * 1000;

/** Whether a repeat of the same request gets the first answer in place of a second run. */
export function isKept({ path, request }: Call): boolean {
  return request !== undefined && !PROCEDURES.get(path)?.harmlessTwice;
}

export function doneAnswer<Answer>(sql: Sql, call: Call): { answer: Answer } | undefined {
  const done = sql.get<{ answer: string }>`
    SELECT answer FROM done_writes
    WHERE principal_id = ${call.caller.principalId} AND request = ${call.request ?? ""}`;
  return done && { answer: JSON.parse(done.answer) };
}

/** Does a write once, in the transaction that also keeps its answer. */
export function writeOnce<Answer>(sql: Sql, call: Call, write: () => Answer): Answer {
  if (!isKept(call)) return write();
  const done = doneAnswer<Answer>(sql, call);
  if (done) return done.answer;
  const answer = write();
  const { caller, request = "", now } = call;
  sql.run`
    INSERT INTO done_writes (principal_id, request, answer, done_at)
    VALUES (${caller.principalId}, ${request}, ${JSON.stringify(answer ?? null)}, ${now})`;
  sql.run`DELETE FROM done_writes WHERE done_at < ${now - KEPT_MS}`;
  return answer;
}
