import type { InterruptConfirmation } from "@quillmere/schema/procedures/terminal.ts";
import type { WriteContext } from "../context.ts";
import { isNative } from "../read-models/folded-session.ts";
import { sessionIsLive } from "../read-models/liveness.ts";
import { namesIn } from "../read-models/names.ts";
import { openSession } from "../read-models/session-lookup.ts";
import { Refusal } from "../refusal.ts";
import { needRole } from "../rights/session-roles.ts";
import { eventWithId } from "../store/event-log.ts";

interface Interrupt {
  sessionId: string;
  /** The person was asked about the turn that this event began. */
  confirmed?: boolean;
  turnRequestEventId?: string;
}

/** Stops the turn in flight. When somebody else asked for it, the person is asked first. */
export function interruptTurn(
  context: WriteContext,
  { sessionId, confirmed, turnRequestEventId }: Interrupt,
): InterruptConfirmation | null {
  const { sql, caller, now } = context;
  const state = openSession(context, sessionId);
  if (!sessionIsLive(sql, sessionId, now)) {
    throw new Refusal("BAD_REQUEST", "Nothing is running in this session.");
  }
  if (!isNative(state)) {
    throw new Refusal(
      "BAD_REQUEST",
      "This session runs outside Quillmere, so its turn cannot be stopped from here.",
    );
  }
  needRole(context, "steerer", sessionId);
  const prompt = state.transcript.prompt;
  const asker = prompt && eventWithId(sql, prompt.id)?.actor.id;
  const isOthers = prompt !== undefined && asker !== undefined && asker !== caller.principalId;
  if (isOthers && !(confirmed && turnRequestEventId === prompt.id)) {
    const name = namesIn(context).get(asker) ?? "Somebody else";
    const question = `${name} asked for this turn. Stop it?`;
    return { needsConfirmation: { prompt: question, turnRequestEventId: prompt.id } };
  }
  context.append("quillmere.session.interrupted", {
    sessionId,
    turnRequestEventId: prompt?.id,
    ...(isOthers && { turnRequestedBy: asker }),
  });
  return null;
}
