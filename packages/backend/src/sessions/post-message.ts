import { randomUUID } from "node:crypto";
import { harnessOfAgent } from "@quillmere/schema/agent-stamp.ts";
import type { PayloadOf } from "@quillmere/schema/events/types.ts";
import type { WriteContext } from "../context.ts";
import { mentionsIn } from "../mentions.ts";
import { sessionIsLive } from "../read-models/liveness.ts";
import { machine } from "../read-models/machines.ts";
import { mentionablePeople } from "../read-models/names.ts";
import { reachOf } from "../read-models/reach.ts";
import { latestRun } from "../read-models/run-facts.ts";
import { openSession } from "../read-models/session-lookup.ts";
import type { SessionState } from "../read-models/session-state.ts";
import { Refusal } from "../refusal.ts";
import { eventAt } from "../store/event-log.ts";

interface Message {
  sessionId: string;
  text: string;
  target: "agent" | "room";
}

/** Writes a person's message into a session. One to an agent that sleeps on its machine wakes it. */
export function postMessage(
  context: WriteContext,
  { sessionId, text, target }: Message,
): { messageId: string } {
  const state = openSession(context, sessionId);
  const live = sessionIsLive(context.sql, sessionId, context.now);
  const wake = target === "agent" && !live ? wakeUp(context, state) : undefined;
  if (target === "agent" && !wake) needReach(state, live);
  const messageId = randomUUID();
  const mentions = mentionsIn(text, mentionablePeople(context));
  const messageEventId = context.append("quillmere.session.message_posted", {
    sessionId,
    messageId,
    text,
    role: "user",
    origin: "chat",
    target,
    ...(mentions.length > 0 && { mentions }),
  });
  if (wake) {
    context.append("quillmere.session.run_requested", {
      ...wake.request,
      requestId: randomUUID(),
      prompt: text,
      resume: { after: wake.after, messageEventId },
    });
  }
  return { messageId };
}

export interface WakeUp {
  request: PayloadOf<"quillmere.session.run_requested">;
  /** The event that ended the session's last run. */
  after: string;
  machineName: string;
}

/** How a session that Quillmere started would go on: on its own machine, while that takes runs. */
export function wakeUp(
  { sql }: Pick<WriteContext, "sql">,
  state: SessionState,
): WakeUp | undefined {
  const after = latestRun(state)?.ended?.id;
  const asked = state.standing["quillmere.session.run_requested"]?.value;
  const event = asked === undefined ? undefined : eventAt(sql, asked);
  if (!after || event?.type !== "quillmere.session.run_requested") return undefined;
  const runtime = machine(sql, event.payload.runtimeId);
  return runtime?.accepting
    ? { request: event.payload, after, machineName: runtime.name }
    : undefined;
}

function needReach(state: SessionState, live: boolean): void {
  if (reachOf(state, live).reach !== "none") return;
  const isWithdrawn = state.consent?.value.length === 0;
  const agent = harnessOfAgent(state.created?.agent);
  if (live && isWithdrawn) {
    throw new Refusal(
      "BAD_REQUEST",
      "The owner of this session does not take messages for its agent any more.",
    );
  }
  if (live && agent) {
    throw new Refusal(
      "BAD_REQUEST",
      "This agent does not take messages from here. Write to the room instead.",
    );
  }
  throw new Refusal("BAD_REQUEST", "Nothing is running this session. Write to the room instead.");
}
