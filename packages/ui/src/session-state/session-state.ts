import type {
  SessionAttributes,
  SessionKnowledgeState,
  SessionRow,
} from "@quillmere/schema/procedures/session-records.ts";
import { finishedEnding, isSilenceEnding } from "@quillmere/schema/session-ending.ts";
import { plural } from "@quillmere/schema/words.ts";
import { timeAgo } from "../format/time.tsx";
import { agentIdentity } from "../marks/agents.ts";
import type { RunState } from "./run-state.ts";

/** A session without a verdict of its backend counts as active for so long after its last event. */
const RECENT_MS = 2 * 60_000;

/** "idle": it stopped without a word, and is shown as left open. */
export type SessionStanding = "active" | "ended" | "concluded" | "idle";

/** What a session's state is read from. An older backend leaves `live` out. */
export type StateFacts = Pick<SessionRow, "lastEventAt" | "concluded"> &
  Partial<Pick<SessionRow, "live" | "neverStarted">> & { attributes: SessionAttributes };

export interface RecordedEnd {
  at: string;
  reason: string | null;
}

/** The end that a session's own log tells of. */
export function sessionEnd({ attributes }: Pick<StateFacts, "attributes">): RecordedEnd | null {
  const { captureMovedTo, endedAt, endedReason } = attributes;
  if (captureMovedTo === "local" || !endedAt || Number.isNaN(Date.parse(endedAt))) return null;
  return { at: endedAt, reason: endedReason || null };
}

export function sessionState(session: StateFacts, now: number): SessionStanding {
  const { live, concluded, lastEventAt, attributes } = session;
  const { endedAt, endedReason, captureMovedTo: movedTo } = attributes;
  if (live === true) return "active";
  if (live === false) {
    if (finishedEnding({ endedAt, endedReason, movedTo })) return "ended";
    return concluded ? "concluded" : "idle";
  }
  const lastMs = Date.parse(lastEventAt ?? "");
  const isRecent = now - lastMs < RECENT_MS;
  const end = sessionEnd(session);
  if (end && !isSilenceEnding(end.reason)) {
    // Recording the end is an event too: only a later one says that the session goes on.
    return isRecent && lastMs > Date.parse(end.at) ? "active" : "ended";
  }
  if (isRecent) return "active";
  return concluded ? "concluded" : "idle";
}

/** A session's state as pills and rails name it. */
export function runStateOf(session: StateFacts, now: number): RunState {
  if (session.neverStarted && !session.live) return "never-started";
  switch (sessionState(session, now)) {
    case "active":
      return "running";
    case "ended":
      return sessionEnd(session)?.reason === "error" ? "failed" : "ended";
    case "concluded":
      return "done";
    case "idle":
      return "left-open";
  }
}

/** A row always says whether its session is live, so that it needs no clock. */
export const runStateOfRow = (row: StateFacts & { live: boolean }): RunState => runStateOf(row, 0);

/** What happens in a session, in one sentence. Lists don't know whether its agent is waiting. */
export function stateSentence(
  session: StateFacts & { startedAt: string },
  now: number,
  isWaiting = false,
): string {
  const { attributes, startedAt, lastEventAt } = session;
  const who = attributes.agent ? agentIdentity(attributes.agent).name : "An agent";
  const end = sessionEnd(session);
  switch (sessionState(session, now)) {
    case "active":
      return `${who} is ${isWaiting ? "waiting" : "working on this"}, started ${timeAgo(startedAt, now)}`;
    case "ended": {
      const words = endPhrase(end?.reason);
      return `Ended ${timeAgo(end?.at ?? "", now)}${words ? `: ${words}` : ""}`;
    }
    case "concluded":
      return lastEventAt ? `Concluded ${timeAgo(lastEventAt, now)}` : "Concluded";
    case "idle":
      if (session.neverStarted) return "No agent ever worked in it";
      if (end) return `Left open: ${who} stopped reporting ${timeAgo(end.at, now)}`;
      return lastEventAt
        ? `Left open: ${who} last moved ${timeAgo(lastEventAt, now)}`
        : "Left open: nothing has happened here yet";
  }
}

const END_PHRASES: ReadonlyMap<string, string | undefined> = new Map([
  // A clean exit needs no explanation.
  ["exit", undefined],
  ["error", "it hit an error"],
  ["process_gone", "the agent's process went away"],
  ["stopped_reporting", "the agent stopped reporting"],
  ["host_shutdown", "its machine shut down"],
  ["migrated", "moved to another machine"],
]);

function endPhrase(reason: string | null | undefined): string | undefined {
  if (!reason) return undefined;
  return END_PHRASES.has(reason) ? END_PHRASES.get(reason) : reason.replaceAll(/[_-]+/g, " ");
}

/** Where a session stands with Knowledge: for a table, and for its own page. */
export function sessionKnowledgeWords(state: Pick<SessionKnowledgeState, "docs" | "summary">): {
  short: string;
  long: string;
} {
  const { docs, summary } = state;
  if (docs > 0) {
    const count = plural(docs, "doc");
    return { short: `In ${count}`, long: `Used in ${count} in Knowledge.` };
  }
  if (summary === "summarized") {
    return { short: "Summarized", long: "Summarized for Knowledge. No doc cites it yet." };
  }
  if (summary === "too_short") {
    const long = "Too short to summarize, so Knowledge does not read it.";
    return { short: "Too short", long };
  }
  const long = "Not summarized yet. Knowledge reads it once it is.";
  return { short: "Summary pending", long };
}
