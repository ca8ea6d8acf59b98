import type { AgentQuestion } from "@quillmere/schema/events/runs.ts";
import { useState } from "react";
import { useDraft } from "../../composer/use-draft.ts";
import { fieldsOf } from "../../live/fields.ts";
import { NO_REPLY, type Reply } from "./question-answers.ts";

export interface Replies {
  /** One for each question. */
  replies: readonly Reply[];
  /** Own words that no answer took along. */
  unsent: readonly string[];
  setReply: (index: number, reply: Reply) => void;
  forget: () => void;
}

/**
 * What the person chose and typed for each question. It outlives the page until it is answered, and
 * stands on the card for as long as that is shown.
 */
export function useReplies(
  requestId: string,
  questions: readonly Pick<AgentQuestion, "question">[],
): Replies {
  const [draft, setDraft] = useDraft(`answer:${requestId}`);
  const [sent, setSent] = useState("");
  const known = repliesIn(draft || sent);
  const replies = questions.map((_, index) => known[index] ?? NO_REPLY);
  const unsent = repliesIn(draft).flatMap(({ typed }) => typed.trim() || []);
  const setReply = (index: number, reply: Reply) => {
    const next = replies.with(index, reply);
    const isEmpty = next.every(({ picked, typed }) => picked.length === 0 && typed === "");
    setSent("");
    setDraft(isEmpty ? "" : JSON.stringify(next));
  };
  const forget = () => {
    setSent(draft);
    setDraft((latest) => (latest === draft ? "" : latest));
  };
  return { replies, unsent, setReply, forget };
}

function repliesIn(draft: string): readonly Reply[] {
  try {
    const stored: unknown = JSON.parse(draft);
    return Array.isArray(stored) ? stored.map(replyOf) : [];
  } catch {
    return [];
  }
}

function replyOf(stored: unknown): Reply {
  const { picked, typed } = fieldsOf(stored);
  return {
    picked: Array.isArray(picked) ? picked.filter((label) => typeof label === "string") : [],
    typed: typeof typed === "string" ? typed : "",
  };
}
