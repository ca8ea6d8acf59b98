import type { SessionRow } from "@quillmere/schema/procedures/session-records.ts";
import type { RunState } from "./run-state.ts";
import { runStateOf, type StateFacts, sessionState } from "./session-state.ts";

/** What an issue's run is told from. */
export type WorkingSession = StateFacts & Pick<SessionRow, "startedAt" | "work">;

/** The work of agents on one issue. */
export interface IssueRun<Session extends WorkingSession = SessionRow> {
  state: RunState;
  /** The one that speaks for the issue: the first of all. */
  session: Session;
  /** Running ones first, then the newest activity. */
  sessions: readonly Session[];
  /** How many of them run now. */
  running: number;
}

/** The runs of all issues that have sessions, by the issues' refs. */
export function issueRuns<Session extends WorkingSession>(
  sessions: readonly Session[],
  now: number,
): ReadonlyMap<string, IssueRun<Session>> {
  const runs = new Map<string, IssueRun<Session>>();
  for (const [ref, working] of Map.groupBy(sessions, ({ work }) => work.primary?.ref)) {
    const run = ref === undefined ? undefined : runOf(working, now);
    if (ref !== undefined && run) runs.set(ref, run);
  }
  return runs;
}

/** The run of one issue; undefined when no session works on it. */
export function issueRun<Session extends WorkingSession>(
  { ref }: { ref: string },
  sessions: readonly Session[],
  now: number,
): IssueRun<Session> | undefined {
  return runOf(
    sessions.filter(({ work }) => work.primary?.ref === ref),
    now,
  );
}

function runOf<Session extends WorkingSession>(
  working: readonly Session[],
  now: number,
): IssueRun<Session> | undefined {
  const isActive = (session: Session) => sessionState(session, now) === "active";
  const byTime = working.toSorted((one, other) => movedMs(other) - movedMs(one));
  const active = byTime.filter(isActive);
  const sessions = [...active, ...byTime.filter((session) => !isActive(session))];
  const [session] = sessions;
  if (!session) return undefined;
  const state = active.length > 0 ? "running" : runStateOf(session, now);
  return { state, session, sessions, running: active.length };
}

const movedMs = ({ lastEventAt, startedAt }: WorkingSession): number =>
  Date.parse(lastEventAt ?? startedAt) || 0;
