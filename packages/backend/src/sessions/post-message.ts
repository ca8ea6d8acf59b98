import { randomUUID } from "node:crypto";
import { harnessOfAgent } from "@quillmere/schema/agent-stamp.ts";
import { redacted } from "@quillmere/schema/redact.ts";
import type { WriteContext } from "../context.ts";
import { mentionsIn } from "../mentions.ts";
import type { FoldedSession } from "../read-models/folded-session.ts";
import { sessionIsLive } from "../read-models/liveness.ts";
import { mentionablePeople } from "../read-models/names.ts";
import { reachOf } from "../read-models/reach.ts";
import { openSession } from "../read-models/session-lookup.ts";
import { keepTyped } from "../read-models/typed-words.ts";
import { Refusal } from "../refusal.ts";
import { goOn } from "../runs/go-on.ts";
import { requestWaits } from "../runs/requests.ts";
import { wakeUp } from "../runs/wake-up.ts";
import { commandIn, issueCommand } from "./issue-command.ts";
import { citedIn } from "./stored-files.ts";

interface Message {
  sessionId: string;
  text: string;
  target: "agent" | "room";
  presentAtConfirm?: string[];
}

/** Writes a person's message into a session. One to an agent that sleeps on its machine wakes it. */
export function postMessage(
  context: WriteContext,
  { sessionId, text: typed, target, presentAtConfirm }: Message,
): { messageId: string } {
  const { sql } = context;
  const state = openSession(context, sessionId);
  const live = sessionIsLive(sql, sessionId, context.now);
  const isForAgent = target === "agent";
  // A run that was asked for takes the message when it starts.
  const isExpected = requestWaits(state);
  const wake = isForAgent && !live && !isExpected ? wakeUp(context, sessionId, state) : undefined;
  if (isForAgent && !wake && !isExpected) needReach(state, live);
  const command = isForAgent ? commandIn(typed, state) : undefined;
  if (command?.entry.name === "note") {
    return postMessage(context, { sessionId, text: command.rest, target: "room" });
  }
  if (command) return issueCommand(context, { sessionId, state, command, presentAtConfirm });
  const messageId = randomUUID();
  const text = redacted(typed);
  const mentions = mentionsIn(text, mentionablePeople(context));
  const attachments = citedIn(context, text);
  const messageEventId = context.append("quillmere.session.message_posted", {
    sessionId,
    messageId,
    text,
    role: "user",
    origin: "chat",
    target,
    ...(mentions.length > 0 && { mentions }),
    ...(attachments.length > 0 && { attachments }),
  });
  if (isForAgent) keepTyped(sql, messageEventId, { text: typed });
  if (wake) goOn(context, wake, { sessionId, messageEventId, text });
  return { messageId };
}

function needReach(state: FoldedSession, live: boolean): void {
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
