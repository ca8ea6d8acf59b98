import { randomUUID } from "node:crypto";
import { appTreatment } from "@quillmere/session-runtime/app-treatment.ts";
import { type SlashMenuEntry, slashMenuEntries } from "@quillmere/session-runtime/slash-menu.ts";
import type { WriteContext } from "../context.ts";
import { type FoldedSession, isNative } from "../read-models/folded-session.ts";
import { Refusal } from "../refusal.ts";
import { stopRun } from "./stop.ts";

/** A model's name as a run takes it. */
const MODEL = /^\S{1,100}$/;

export interface TypedCommand {
  entry: SlashMenuEntry;
  /** What stands behind the name. */
  rest: string;
}

interface Issued {
  sessionId: string;
  state: FoldedSession;
  command: TypedCommand;
  /** Whom the person was shown before they cleared the context. */
  presentAtConfirm?: string[];
}

/**
 * The command that a message to a session is. Any other name is the agent's own: it goes there as typed, and so
 * does a path.
 */
export function commandIn(text: string, { created }: FoldedSession): TypedCommand | undefined {
  const [, name, rest = ""] = /^\/([a-z][\w-]*)(?:\s+(.*))?$/is.exec(text.trim()) ?? [];
  const entry = slashMenuEntries(created?.agent).find((known) => known.name === name);
  return entry && { entry, rest };
}

/** Changes the session for everyone in it. Whatever cannot act on it from here is refused with the reason. */
export function issueCommand(
  context: WriteContext,
  { sessionId, state, command, presentAtConfirm }: Issued,
): { messageId: string } {
  const { entry, rest: model } = command;
  const { name } = entry;
  if (entry.treatment !== "quillmere") {
    throw new Refusal("BAD_REQUEST", `/${name} does nothing here: ${appTreatment(entry).note}.`);
  }
  const commandId = randomUUID();
  if (name === "stop") {
    stopRun(context, { sessionId, idempotencyKey: commandId });
    return { messageId: commandId };
  }
  if (name !== "model" && name !== "clear") {
    throw new Refusal("BAD_REQUEST", `Type "/" alone to ${entry.summary}.`);
  }
  if (!isNative(state)) {
    const words = `This session runs outside Quillmere. Type /${name} where it runs.`;
    throw new Refusal("BAD_REQUEST", words);
  }
  if (name === "model" && !model) {
    throw new Refusal("BAD_REQUEST", "/model needs the model it switches to");
  }
  if (name === "model" && !MODEL.test(model)) {
    throw new Refusal("BAD_REQUEST", "The name of a model is one word.");
  }
  context.append("quillmere.session.command_issued", {
    sessionId,
    commandId,
    command: name,
    ...(name === "model" ? { model } : { presentAtConfirm }),
  });
  return { messageId: commandId };
}
