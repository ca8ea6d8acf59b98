import { randomUUID } from "node:crypto";
import type { LoggedEvent } from "@quillmere/schema/events/types.ts";
import { forkTitle } from "@quillmere/schema/session-title.ts";
import { forkAgent } from "@quillmere/session-runtime/fork-agent.ts";
import { harnessForAgent } from "@quillmere/session-runtime/harnesses.ts";
import type { WriteContext } from "../context.ts";
import { titleOf } from "../read-models/folded-session.ts";
import { machinesOf } from "../read-models/machines.ts";
import { folderOf } from "../read-models/run-facts.ts";
import { isOpenToAll } from "../read-models/session-access.ts";
import { openSession } from "../read-models/session-lookup.ts";
import { repositoryOf } from "../read-models/session-row.ts";
import { Refusal } from "../refusal.ts";
import { appendEvents } from "../store/append.ts";
import { eventIdMaker } from "../store/event-ids.ts";
import { eventAt, eventWithId, messagePlaces } from "../store/event-log.ts";

const SLICE = 500;
const NOTHING_SAID =
  "No agent has worked in this session yet, so a fork of it would be empty. Start a new session instead.";

interface Fork {
  sessionId: string;
  /** The last message that the fork keeps. */
  atEventId?: string;
  /** A stamp, for a fork that another harness goes on with. */
  agent?: string;
}

/**
 * Copies a session's messages into a new one of the caller, which is no more open than its source.
 * The source stays as it is.
 */
export function forkSession(
  context: WriteContext,
  { sessionId: fromSessionId, atEventId, agent }: Fork,
): { intoSessionId: string; messageCount: number } {
  const { sql, caller } = context;
  const state = openSession(context, fromSessionId);
  if (atEventId && eventWithId(sql, atEventId)?.sessionId !== fromSessionId) {
    throw new Refusal("BAD_REQUEST", "That message is not in this session.");
  }
  const places = messagePlaces(sql, fromSessionId, atEventId);
  if (places.length === 0) throw new Refusal("BAD_REQUEST", NOTHING_SAID);
  const intoSessionId = randomUUID();
  const machines = machinesOf(sql, caller.principalId);
  context.append("quillmere.session.created", {
    sessionId: intoSessionId,
    title: forkTitle(titleOf(state) ?? "Untitled session"),
    goal: state.created?.goal,
    agent: harnessForAgent(agent)?.agentStamp ?? forkAgent(state.created?.agent, machines),
    cwd: folderOf(state),
  });
  if (!isOpenToAll(sql, fromSessionId)) {
    const restricted = { sessionId: intoSessionId, scope: "restricted" } as const;
    context.append("quillmere.session.visibility_set", restricted);
  }
  const repository = repositoryOf(state);
  if (repository) {
    const observed = { sessionId: intoSessionId, repository };
    context.append("quillmere.session.repository_observed", observed);
  }
  copyMessages(context, places, intoSessionId);
  const messageCount = places.length;
  const fork = { fromSessionId, intoSessionId, atEventId, messageCount };
  context.append("quillmere.session.forked", fork, { sessionId: intoSessionId });
  return { intoSessionId, messageCount };
}

/** Copies keep their times and authors, and get ids of their own in the same order. */
function copyMessages({ sql }: WriteContext, places: readonly number[], sessionId: string): void {
  const newEventId = eventIdMaker();
  for (let start = 0; start < places.length; start += SLICE) {
    const copies = places.slice(start, start + SLICE).flatMap((place): LoggedEvent[] => {
      const event = eventAt(sql, place);
      if (event?.type !== "quillmere.session.message_posted") return [];
      const id = newEventId(Date.parse(event.occurredAt));
      const payload = { ...event.payload, sessionId };
      const securable = { kind: "session" as const, id: sessionId };
      return [{ ...event, id, source: "quillmere", sourceId: id, sessionId, securable, payload }];
    });
    appendEvents(sql, copies, "fork");
  }
}
