import type { WriteContext } from "../context.ts";
import { isNative } from "../read-models/folded-session.ts";
import { openRun } from "../read-models/run-facts.ts";
import { openSession } from "../read-models/session-lookup.ts";
import { Refusal } from "../refusal.ts";
import { requestWaits } from "../runs/requests.ts";
import { factWithKey } from "../store/event-log.ts";

interface Stop {
  sessionId: string;
  /** Background jobs to stop in place of the run; an empty list means all. */
  jobs?: string[];
  idempotencyKey: string;
}

/**
 * Asks the run's machine to stop it, or some of its background jobs. One that no machine has begun
 * is withdrawn at once: its machine may be away for days.
 */
export function stopRun(context: WriteContext, { sessionId, jobs, idempotencyKey }: Stop): null {
  const state = openSession(context, sessionId);
  const key = `${sessionId}:${idempotencyKey}:stop`;
  if (factWithKey(context.sql, key)) return null;
  if (!isNative(state)) {
    throw new Refusal(
      "PRECONDITION_FAILED",
      "This session runs outside Quillmere. Stop it where it runs.",
    );
  }
  const run = openRun(state);
  const request = !jobs && requestWaits(state) ? state.request?.value : undefined;
  if (!run && !request) {
    throw new Refusal("BAD_REQUEST", "Nothing is running in this session.");
  }
  const runId = run?.runId ?? null;
  context.append("quillmere.session.stop_requested", { sessionId, runId, jobs }, { key });
  if (request) {
    const { requestId, runtimeId } = request;
    const why = { reason: "cancelled", detail: "Cancelled before it started." } as const;
    context.append("quillmere.session.run_declined", { sessionId, requestId, runtimeId, ...why });
  }
  return null;
}
