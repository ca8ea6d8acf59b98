import {
  permissionModeLabel,
  permissionModeLine,
  runModeFallbackLine,
} from "@quillmere/schema/permission-modes.ts";
import { isOnline } from "@quillmere/schema/procedures/runtimes.ts";
import type { SessionRow } from "@quillmere/schema/procedures/session-records.ts";
import type { FollowedAsk, FollowedRun } from "@quillmere/schema/procedures/wendrel.ts";
import type { MainContext } from "../context.ts";
import type { ReadContext } from "../read-context.ts";
import { openAsks } from "../read-models/asks.ts";
import type { FoldedSession } from "../read-models/folded-session.ts";
import { machinesOf } from "../read-models/machines.ts";
import { latestRun } from "../read-models/run-facts.ts";
import { canOpenSession } from "../read-models/session-access.ts";
import { sessionRow } from "../read-models/session-list.ts";
import { foldedSession } from "../read-models/session-rows.ts";
import { agentsLastWords } from "../sessions/session-detail.ts";
import { eventAt } from "../store/event-log.ts";
import { unaskedPlan } from "./plan-decision.ts";

const SOON_MS = 10_000;

/** How a session stands that a proposal started, for whoever follows it. */
export function runStatus(
  context: MainContext,
  { sessionId, planFirst }: { sessionId: string; planFirst?: boolean },
): ({ ok: true } & FollowedRun) | { ok: false } {
  const state = canOpenSession(context, sessionId) ? foldedSession(context.sql, sessionId) : null;
  const row = sessionRow(context, sessionId);
  if (!state || !row) return { ok: false };
  const ask = row.live ? openAsk(context, sessionId) : null;
  const plan = row.live && planFirst && !ask ? unaskedPlan(context.sql, row, state) : undefined;
  const isHandedBack = !row.live || row.waitingOn === "turn";
  const report =
    isHandedBack && !plan ? agentsLastWords(context.sql, state)?.text.trim() : undefined;
  const status = statusOf(row, state, ask !== null);
  const detail = detailOf(context, status, row, state);
  return {
    ok: true,
    status,
    entityId: row.entityId,
    ...(detail && { detail }),
    ...modeOf(context, state),
    ask,
    ...(plan && { plan }),
    ...(report && status !== "starting" && { report }),
    ...(state.pullRequests.length > 0 && {
      pullRequests: state.pullRequests.map(({ url }) => url),
    }),
  };
}

function statusOf(row: SessionRow, state: FoldedSession, asks: boolean): FollowedRun["status"] {
  if (row.neverStarted) return "did_not_start";
  if (row.sent) return "starting";
  if (row.live) return asks || row.needsInput ? "needs_input" : "running";
  return latestRun(state) ? "finished" : "starting";
}

function detailOf(
  context: MainContext,
  status: FollowedRun["status"],
  { waitingOn }: SessionRow,
  state: FoldedSession,
): string | undefined {
  const { sql } = context;
  if (status === "starting") return whyItWaits(context, state);
  if (status === "did_not_start") {
    const declined = eventOf(sql, state, "quillmere.session.run_declined");
    return declined?.type === "quillmere.session.run_declined"
      ? declined.payload.detail
      : undefined;
  }
  if (status === "needs_input" && waitingOn === "turn") {
    return "The agent has finished its turn. Tell it what comes next, or leave it at that.";
  }
  const ended = latestRun(state)?.ended?.value;
  if (status !== "finished") return undefined;
  if (ended?.reason === "error") return `The run stopped: ${ended.detail ?? "it failed"}`;
  // People also stop a run whose agent has answered, just to end it: no work was cut short then.
  const wasAtWork = state.transcript.tip?.value.kind !== "answer";
  if (ended?.reason === "stopped" && wasAtWork) return "Somebody stopped the run.";
  return ended ? undefined : "Its machine does not report on it any more.";
}

/** A machine that is there takes a run up within seconds, unless it asks its person first. */
function whyItWaits(
  { sql, caller, machinesSeen, now }: MainContext,
  { request }: FoldedSession,
): string | undefined {
  const machine = machinesOf(sql, caller.principalId, machinesSeen).find(
    ({ runtimeId }) => runtimeId === request?.value.runtimeId,
  );
  if (!request || !machine || now - Date.parse(request.at) < SOON_MS) return undefined;
  return isOnline(machine, now)
    ? `${machine.name} has not begun yet. The first run of an agent in a repository waits there for your approval.`
    : `${machine.name} is offline. The run starts when it is back.`;
}

function openAsk({ sql }: ReadContext, sessionId: string): FollowedAsk | null {
  const [ask] = openAsks(sql, sessionId);
  const event = ask && eventAt(sql, ask.arrival);
  if (event?.type !== "quillmere.session.permission_requested") return null;
  const { requestId, tool, title, detail, options, questions, plan } = event.payload;
  if (plan) return { kind: "plan", requestId, plan };
  if (questions) return { kind: "question", requestId, questions };
  const offered = options.map(({ id, label }) => ({ id, label }));
  return { kind: "permission", requestId, tool, title, detail, options: offered };
}

/** The mode that the latest run works in, and why it is not the one that was asked for. */
function modeOf(
  { sql }: ReadContext,
  state: FoldedSession,
): Pick<FollowedRun, "mode" | "modeFallback"> {
  const start = eventOf(sql, state, "quillmere.session.run_started");
  if (start?.type !== "quillmere.session.run_started") return {};
  const { runId, harness, permissionMode } = start.payload;
  const change = eventOf(sql, state, "quillmere.session.run_mode_changed");
  const changed =
    change?.type === "quillmere.session.run_mode_changed" && change.payload.runId === runId
      ? change.payload
      : undefined;
  const mode = changed?.mode ?? permissionMode;
  if (!mode) return {};
  const { requested, reason } = changed ?? {};
  return {
    mode: { label: permissionModeLabel(harness, mode), line: permissionModeLine(harness, mode) },
    ...(requested &&
      requested !== mode && {
        modeFallback: runModeFallbackLine(harness, requested, mode, reason),
      }),
  };
}

function eventOf(sql: ReadContext["sql"], { standing }: FoldedSession, type: string) {
  const place = standing[type]?.value;
  return place === undefined ? undefined : eventAt(sql, place);
}
