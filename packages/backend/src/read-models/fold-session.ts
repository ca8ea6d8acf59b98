import type { EventType } from "@quillmere/schema/events/types.ts";
import { isSignOfLife } from "@quillmere/schema/tail.ts";
import type { StoredEvent } from "../store/event-log.ts";
import { type FoldedSession, isNative } from "./folded-session.ts";
import { laterTime, latest } from "./latest.ts";
import { foldRun } from "./run-facts.ts";
import { foldMessage } from "./transcript-facts.ts";

/** What somebody did in a session. Receipts, titles and sharing don't bring it up the list. */
export const ACTS: ReadonlySet<string> = new Set<EventType>([
  "quillmere.session.message_posted",
  "quillmere.session.interrupted",
  "quillmere.session.command_issued",
  "quillmere.session.forked",
  "quillmere.session.run_requested",
  "quillmere.session.stop_requested",
  "quillmere.session.permission_requested",
  "quillmere.session.permission_resolved",
]);

/** Changes `state` in place: it belongs to the one batch that folds it. */
export function foldSession(state: FoldedSession, event: StoredEvent): void {
  if (isSignOfLife(event)) state.lifeAt = laterTime(state.lifeAt, event.occurredAt);
  if (ACTS.has(event.type)) state.lastEventAt = laterTime(state.lastEventAt, sortedAt(event));
  switch (event.type) {
    case "quillmere.session.created":
      foldCreated(state, event);
      break;
    case "quillmere.session.titled":
      state.title = latest(state.title, event, event.payload.title);
      break;
    case "quillmere.session.named":
      state.name = latest(state.name, event, event.payload.name);
      break;
    case "quillmere.session.repository_observed":
      state.repository = latest(state.repository, event, event.payload.repository);
      break;
    case "quillmere.session.visibility_set":
      state.visibility = latest(state.visibility, event, event.payload.scope);
      break;
    case "quillmere.session.project_set":
      state.projectId = latest(state.projectId, event, event.payload.projectId);
      break;
    case "quillmere.session.team_set":
      state.teamId = latest(state.teamId, event, event.payload.teamId);
      break;
    case "quillmere.item.session_linked":
      state.itemId = latest(state.itemId, event, event.payload.itemId);
      break;
    case "quillmere.session.message_posted":
      foldMessage(state, event);
      break;
    case "quillmere.session.interrupted":
      state.transcript.tip = latest(state.transcript.tip, event, { kind: "interrupted" });
      break;
    default:
      foldPresence(state, event);
      foldRun(state, event);
  }
}

/** By which sessions are sorted. One from a clock that is ahead would stand before all others until then. */
function sortedAt({ occurredAt, ingestedAt }: StoredEvent): string {
  return occurredAt < ingestedAt ? occurredAt : ingestedAt;
}

function foldCreated(
  state: FoldedSession,
  event: Extract<StoredEvent, { type: "quillmere.session.created" }>,
): void {
  // What an import reads of a run's session makes it no other.
  if (isNative(state)) return;
  const { title, goal, agent, cwd, parent, isCopy } = event.payload;
  state.created = {
    at: sortedAt(event),
    title,
    goal,
    agent,
    cwd,
    starterId: event.actor.id,
    starterKind: event.actor.kind,
    rootSessionId: parent?.rootSessionId,
    throughGit: event.from === "git",
    isCopy,
  };
  state.title = latest(state.title, event, title);
}

/** Endings, moves, and the ways in which messages reach the agent. */
function foldPresence(state: FoldedSession, event: StoredEvent): void {
  switch (event.type) {
    case "quillmere.session.ended":
      state.ended = latest(state.ended, event, event.payload.reason ?? null);
      state.endArrival = Math.max(state.endArrival ?? 0, event.arrival);
      break;
    case "quillmere.session.capture_moved": {
      const { to, host } = event.payload;
      state.moved = latest(state.moved, event, { to, host });
      break;
    }
    case "quillmere.session.local_workspace_moved":
      state.localTeam = latest(state.localTeam, event, event.payload.to?.orgId ?? null);
      break;
    case "quillmere.session.steering_enabled":
      state.consent = latest(state.consent, event, event.payload.via);
      break;
    case "quillmere.session.steering_revoked":
      state.consent = latest(state.consent, event, []);
      state.revocation = Math.max(state.revocation ?? 0, event.arrival);
      break;
    case "quillmere.session.terminal_attached":
      state.terminals[event.payload.terminalId] ??= "attached";
      break;
    case "quillmere.session.terminal_detached":
      state.terminals[event.payload.terminalId] = "detached";
      break;
    default:
  }
}
