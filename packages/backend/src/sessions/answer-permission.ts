import { isDeepStrictEqual } from "node:util";
import type { PayloadOf } from "@quillmere/schema/events/types.ts";
import { redactedDeep } from "@quillmere/schema/redact.ts";
import type { WriteContext } from "../context.ts";
import { askOf } from "../read-models/asks.ts";
import { openSession } from "../read-models/session-lookup.ts";
import { keepTyped } from "../read-models/typed-words.ts";
import { Refusal } from "../refusal.ts";
import { eventAt } from "../store/event-log.ts";

interface Answer {
  sessionId: string;
  requestId: string;
  optionId: string;
  answers?: Record<string, string>;
}

type Asked = PayloadOf<"quillmere.session.permission_requested">;

/** Answers what a run asks. The first answer wins; the same one by the same person succeeds again. */
export function answerPermission(context: WriteContext, answer: Answer): null {
  const { sessionId, requestId, optionId } = answer;
  const answers = redactedDeep(answer.answers);
  openSession(context, sessionId);
  const ask = askOf(context.sql, sessionId, requestId);
  if (ask?.answered_by) {
    const isSame =
      ask.answered_by === context.caller.principalId &&
      ask.option_id === optionId &&
      isDeepStrictEqual(JSON.parse(ask.answers ?? "{}"), answers ?? {});
    if (isSame) return null;
    throw new Refusal("CONFLICT", "Someone else answered first.");
  }
  const event = ask?.arrival && !ask.run_ended ? eventAt(context.sql, ask.arrival) : undefined;
  if (event?.type !== "quillmere.session.permission_requested") {
    throw new Refusal("NOT_FOUND", "This is not open any more: its run ended or moved on.");
  }
  if (!offered(event.payload).includes(optionId)) {
    throw new Refusal("BAD_REQUEST", "That is not one of the answers on offer.");
  }
  const answerEventId = context.append("quillmere.session.permission_resolved", {
    sessionId,
    requestId,
    optionId,
    ...(answers && { answers }),
  });
  keepTyped(context.sql, answerEventId, { answers: answer.answers });
  return null;
}

/** Questions can always be answered, and plans be decided, whether or not that is listed. */
function offered({ options, questions, plan }: Asked): string[] {
  return [
    ...options.map(({ id }) => id),
    ...(questions ? ["answer"] : []),
    ...(plan ? ["approve", "changes", "cancel"] : []),
  ];
}
