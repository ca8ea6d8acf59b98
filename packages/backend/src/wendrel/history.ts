import type { WendrelRef } from "@quillmere/schema/assistant.ts";
import type { RecordedMessage } from "@quillmere/schema/procedures/wendrel.ts";
import type { ModelQuestion } from "../model/model-port.ts";

/** The most that Wendrel is told of earlier questions and answers, the newest first. */
const MOST_CHARACTERS = 40_000;

/** What a conversation's earlier turns tell the model, in words of ours where a person decided. */
export function earlierMessages(messages: readonly RecordedMessage[]): ModelQuestion["messages"] {
  const told: ModelQuestion["messages"] = [];
  let characters = 0;
  for (const { payload } of messages.toReversed()) {
    const { decision } = payload.wendrel ?? {};
    const content = decision ? `(I ${decision.outcome} your proposal.)` : payload.text?.trim();
    if (!content) continue;
    characters += content.length;
    if (characters > MOST_CHARACTERS) break;
    told.unshift({ role: payload.role ?? "user", content });
  }
  // A conversation begins with a question.
  return told.slice(
    Math.max(
      0,
      told.findIndex(({ role }) => role === "user"),
    ),
  );
}

/** The objects that earlier answers cited: later ones may name them again. */
export function earlierRefs(messages: readonly RecordedMessage[]): WendrelRef[] {
  return messages.flatMap(({ payload }) => payload.wendrel?.refs ?? []);
}
