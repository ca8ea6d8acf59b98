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

/** An issue as a session names it. Two computers may have given one ref to two issues. */
interface NamedIssue {
  entityId?: string | null;
  ref: string;
}

/** The runs of all issues that have sessions: see `runOfIssue`. */
export type IssueRuns<Session extends WorkingSession = SessionRow> = ReadonlyMap<
  string,
  IssueRun<Session>
>;

export function issueRuns<Session extends WorkingSession>(
  sessions: readonly Session[],
  now: number,
): IssueRuns<Session> {
  const runs = new Map<string, IssueRun<Session>>();
  const issueOf = ({ work }: Session) => work.primary?.entityId ?? work.primary?.ref;
  for (const [issue, working] of Map.groupBy(sessions, issueOf)) {
    const run = issue === undefined ? undefined : runOf(working, now);
    if (issue !== undefined && run) runs.set(issue, run);
  }
  return runs;
}

export function runOfIssue<Run>(
  runs: ReadonlyMap<string, Run>,
  { entityId, ref }: NamedIssue,
): Run | undefined {
  return runs.get(entityId ?? ref) ?? runs.get(ref);
}

/** The run of one issue; undefined when no session works on it. */
export function issueRun<Session extends WorkingSession>(
  issue: NamedIssue,
  sessions: readonly Session[],
  now: number,
): IssueRun<Session> | undefined {
  const isOnIt = ({ work }: Session) =>
    work.primary?.entityId && issue.entityId
      ? work.primary.entityId === issue.entityId
      : work.primary?.ref === issue.ref;
  return runOf(sessions.filter(isOnIt), now);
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
