import type { RunPlacement } from "@quillmere/schema/events/runs.ts";
import { eventWithId, type StoredEvent } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import type { FoldedSession, RunFacts } from "./folded-session.ts";
import { type Latest, latest } from "./latest.ts";

/** The run events that tell how a session stands, whatever page of it a reader holds. */
const STANDING = new Set<string>([
  "quillmere.session.run_requested",
  "quillmere.session.run_declined",
  "quillmere.session.run_started",
  "quillmere.session.run_ended",
  "quillmere.session.run_mode_changed",
  "quillmere.session.run_background",
]);

export function foldRun(state: FoldedSession, event: StoredEvent): void {
  if (STANDING.has(event.type)) {
    const { [event.type]: known } = state.standing;
    state.standing[event.type] = lastCome(known, event, event.arrival, known?.value);
  }
  switch (event.type) {
    case "quillmere.session.run_requested": {
      const { requestId, runtimeId, repository } = event.payload;
      const { arrival } = event;
      const request = { requestId, runtimeId, repository: repository.fullName, arrival };
      state.request = lastCome(state.request, event, request, state.request?.value.arrival);
      break;
    }
    case "quillmere.session.run_declined":
      state.declined.push(event.payload.requestId);
      break;
    case "quillmere.session.run_started": {
      const { runId, placement, harness, leaseTtlMs, repository } = event.payload;
      const local = placement.kind === "local" ? placement : undefined;
      state.startArrival = Math.max(state.startArrival ?? 0, event.arrival);
      runOf(state, runId).started = {
        at: event.occurredAt,
        id: event.id,
        arrival: event.arrival,
        place: local ? "machine" : "cloud",
        host: local?.host,
        cwd: local?.cwd,
        harness,
        leaseTtlMs,
        repository: repository?.fullName,
      };
      break;
    }
    case "quillmere.session.run_background": {
      const run = runOf(state, event.payload.runId);
      run.background = latest(run.background, event, event.payload.jobs);
      break;
    }
    case "quillmere.session.run_ended": {
      const { runId, reason, detail } = event.payload;
      const run = runOf(state, runId);
      run.ended = latest(run.ended, event, { reason, detail });
      break;
    }
    default:
  }
}

/** What came later counts: clocks are set back, and those of machines differ. */
function lastCome<Value>(
  known: Latest<Value> | undefined,
  { occurredAt: at, id, arrival }: StoredEvent,
  value: Value,
  knownArrival = 0,
): Latest<Value> {
  return known && knownArrival > arrival ? known : { value, at, id };
}

/** Where the agent works, or worked last. */
export function folderOf(state: FoldedSession): string | undefined {
  return latestRun(state)?.started?.cwd ?? state.created?.cwd;
}

/**
 * All folders that the agent worked in, the present one first. A run may have a checkout of its own
 * beside the person's.
 */
export function foldersOf(sql: Sql, state: FoldedSession): string[] {
  const placement = lastPlacement(sql, state);
  const local = placement?.kind === "local" ? placement : undefined;
  const folders = [local?.cwd, local?.worktree?.checkout, state.created?.cwd];
  return [...new Set(folders.filter((folder) => folder !== undefined))];
}

/** Where the run that started last works, or worked. */
export function lastPlacement(sql: Sql, state: FoldedSession): RunPlacement | undefined {
  const run = latestRun(state)?.started;
  const start = run && eventWithId(sql, run.id);
  return start?.type === "quillmere.session.run_started" ? start.payload.placement : undefined;
}

/** The run that started last. */
export function latestRun(state: FoldedSession): (RunFacts & { runId: string }) | undefined {
  const started = Object.entries(state.runs).filter(([, run]) => run.started);
  const [last] = started.sort(([, a], [, b]) => startOf(b) - startOf(a));
  return last && { runId: last[0], ...last[1] };
}

/** The latest run while it has not ended. */
export function openRun(state: FoldedSession): (RunFacts & { runId: string }) | undefined {
  const run = latestRun(state);
  return run?.ended ? undefined : run;
}

const startOf = ({ started }: RunFacts) => started?.arrival ?? 0;

function runOf(state: FoldedSession, runId: string): RunFacts {
  state.runs[runId] ??= {};
  return state.runs[runId];
}
