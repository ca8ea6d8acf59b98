import { planReviewOf } from "@quillmere/schema/models.ts";
import type { PathInput } from "@quillmere/schema/procedures/contract.ts";
import type { SessionRow } from "@quillmere/schema/procedures/session-records.ts";
import type { WriteContext } from "../context.ts";
import { openAsks } from "../read-models/asks.ts";
import type { FoldedSession } from "../read-models/folded-session.ts";
import { hasMessagesToAgent } from "../read-models/messages-to-agents.ts";
import { latestRun } from "../read-models/run-facts.ts";
import { sessionRow } from "../read-models/session-list.ts";
import { openSession } from "../read-models/session-lookup.ts";
import { Refusal } from "../refusal.ts";
import type { Procedures } from "../routers/procedures.ts";
import { answerPermission } from "../sessions/answer-permission.ts";
import { postMessage } from "../sessions/post-message.ts";
import { agentsLastWords } from "../sessions/session-detail.ts";
import { stopRun } from "../sessions/stop.ts";
import type { Sql } from "../store/sql.ts";

type Decision = PathInput<Procedures, "wendrel.planDecision">;

/** Decides the plan that a run waits with; without a request id, the newest one. */
export function decidePlan(context: WriteContext, input: Decision): null {
  const { sessionId, decision, feedback } = input;
  openSession(context, sessionId);
  const newest = openAsks(context.sql, sessionId).findLast(({ kind }) => kind === "plan");
  const requestId = input.requestId ?? newest?.request_id;
  if (!requestId) return decideUnasked(context, input);
  const answers = decision === "changes" && feedback ? { feedback } : undefined;
  return answerPermission(context, { sessionId, requestId, optionId: decision, answers });
}

/**
 * The plan of an agent that has no mode for planning: it was told to write one and stop, so its last
 * words are the plan until somebody answers.
 */
export function unaskedPlan(
  sql: Sql,
  { sessionId, live, waitingOn }: SessionRow,
  state: FoldedSession,
): string | undefined {
  const harness = latestRun(state)?.started?.harness;
  const isAskedOnly = harness !== undefined && planReviewOf(harness, "machine") === "asked";
  const isOpen = live && waitingOn === "turn" && !hasMessagesToAgent(sql, sessionId);
  return isAskedOnly && isOpen ? agentsLastWords(sql, state)?.text : undefined;
}

const APPROVED = "The plan is approved. Carry it out.";

function decideUnasked(context: WriteContext, { sessionId, decision, feedback }: Decision): null {
  const row = sessionRow(context, sessionId);
  const plan = row && unaskedPlan(context.sql, row, openSession(context, sessionId));
  if (!plan) {
    throw new Refusal("NOT_FOUND", "This is not open any more: its run ended or moved on.");
  }
  if (decision === "cancel") {
    return stopRun(context, { sessionId, idempotencyKey: "plan" });
  }
  const text = decision === "approve" ? APPROVED : (feedback ?? "Change the plan.");
  postMessage(context, { sessionId, text, target: "agent" });
  return null;
}
