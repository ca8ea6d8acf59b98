import { jobSubject } from "@quillmere/schema/activity.ts";
import type { Distillate } from "@quillmere/schema/distillate.ts";
import type { BackgroundJob } from "@quillmere/schema/events/runs.ts";
import { type LoggedTurn, neededAnswer } from "@quillmere/schema/needed-answer.ts";
import type {
  SessionAttributes,
  SessionParticipant,
  SessionRow,
} from "@quillmere/schema/procedures/session-records.ts";
import type { SessionUpdate } from "@quillmere/schema/session-status.ts";
import { oneLine } from "@quillmere/schema/words.ts";
import { requestWaits } from "../runs/requests.ts";
import type { FoldedSession } from "./folded-session.ts";
import { latestRun, openRun } from "./run-facts.ts";
import { lastEnding } from "./session-endings.ts";
import { type Asks, idleStatus, liveStatus, loggedTurn } from "./session-status.ts";

/** What a row draws on besides the session's own events. */
export interface RowSources extends Asks {
  sessionId: string;
  participants: SessionParticipant[];
  distillate?: Distillate;
  update?: SessionUpdate;
  /** When its machine last said that it is alive. */
  heardAt?: string;
}

/**
 * A row changes with time alone: a session stops being live when nobody reports it any more. So it
 * is stored as it reads while nothing runs, with what differs while something does.
 */
export interface StoredRow {
  idle: SessionRow;
  live: Pick<SessionRow, "needsInput" | "waitingOn" | "lastActivity" | "status" | "attributes">;
  jobs: BackgroundJob[];
  /** Rows of an older version have none, until they are folded anew. */
  turn?: LoggedTurn;
}

export function storedRow(state: FoldedSession, sources: RowSources): StoredRow {
  const { distillate, update = null } = sources;
  const conclusion = distillate?.status === "ok" ? distillate : undefined;
  const ending = lastEnding(state, sources.heardAt);
  const { answer } = state.transcript;
  const attributes = attributesOf(state);
  const jobs = openRun(state)?.background?.value ?? [];
  const turn = loggedTurn(state, sources, jobs);
  const waitingOn = neededAnswer(turn);
  const status = { pr: state.pullRequests.at(-1) ?? null, update };
  const idle: SessionRow = {
    sessionId: sources.sessionId,
    entityId: sources.sessionId,
    displayTitle: state.name?.value ?? conclusion?.label ?? state.title?.value ?? null,
    startedAt: state.created?.at ?? state.lastEventAt ?? "",
    lastEventAt: state.lastEventAt ?? null,
    live: false,
    neverStarted: neverStarted(state),
    ...(requestWaits(state) && { sent: true }),
    concluded: conclusion !== undefined,
    needsInput: false,
    attributes: ending
      ? { ...attributes, endedAt: ending.at, ...(ending.reason && { endedReason: ending.reason }) }
      : attributes,
    participants: sources.participants,
    work: { primary: null },
    repo: repositoryOf(state) ?? null,
    status: idleStatus(state, ending, conclusion !== undefined, status),
    runsOn: latestRun(state)?.started?.place ?? null,
    sharedThroughGit: state.created?.throughGit ?? false,
    visibility: state.visibility?.value ?? "workspace",
    outcome: conclusion?.outcome.text.slice(0, 300) ?? null,
    lastAgentMessage: answer ? oneLine(answer.value, 300) : null,
  };
  const live = {
    needsInput: waitingOn !== undefined,
    waitingOn,
    lastActivity: activityLineOf(state),
    status: liveStatus(state, waitingOn, jobs, status),
    attributes,
  };
  return { idle, live, jobs, turn };
}

/** The short words beside a session that waits for its background jobs. */
export function jobsPill(jobs: readonly BackgroundJob[]): string {
  const job = jobs.find(({ kind }) => kind === "ci") ?? jobs[0];
  return job && ["ci", "subagent", "workflow"].includes(job.kind)
    ? `Waiting on ${jobSubject({ ...job, pr: undefined })}`
    : "In the background";
}

export function repositoryOf(state: FoldedSession): string | undefined {
  return (
    latestRun(state)?.started?.repository ??
    state.request?.value.repository ??
    state.repository?.value
  );
}

/** A run was asked for, and declined or withdrawn before any run began. */
function neverStarted(state: FoldedSession): boolean {
  const request = state.request?.value;
  return request !== undefined && !latestRun(state) && state.declined.includes(request.requestId);
}

function attributesOf(state: FoldedSession): SessionAttributes {
  const { created, moved } = state;
  const known: SessionAttributes = {
    name: state.name?.value ?? undefined,
    title: state.title?.value,
    goal: created?.goal,
    agent: created?.agent,
    repository: repositoryOf(state),
    captureMovedTo: moved?.value.to,
    captureMovedHost: moved?.value.host,
    captureMovedAt: moved?.at,
    projectEntityId: state.projectId?.value ?? undefined,
    teamEntityId: state.teamId?.value ?? undefined,
  };
  return Object.fromEntries(Object.entries(known).filter(([, value]) => value !== undefined));
}

function activityLineOf({ transcript }: FoldedSession): string | undefined {
  const tip = transcript.tip?.value;
  if (tip?.kind === "calls") return tip.label;
  return transcript.answer && oneLine(transcript.answer.value, 160);
}
