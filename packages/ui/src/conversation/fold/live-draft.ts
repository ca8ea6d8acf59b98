import { type ActivityDraft, draftSettledBy } from "@quillmere/schema/activity.ts";
import { useEffect, useRef, useState } from "react";

/** The longest that a draft stays once the stream stopped to carry it. */
const DRAFT_HOLD_MS = 5_000;

/** The newest message of the agent that the thread shows. */
export interface NewestMessage {
  id: string;
  text: string;
}

/** Which draft a thread shows, and which parts have become messages. */
export interface DraftState {
  shown?: ActivityDraft;
  /** The newest message when the shown part began: it can't be what the draft became. */
  baseline?: string;
  settledParts: ReadonlySet<string>;
  /** The message that the last draft became. */
  settledBy?: string;
}

export const NO_DRAFT: DraftState = { settledParts: new Set() };

/** The message takes the draft's place: never both show, and never neither. */
export function nextDraft(
  state: DraftState,
  incoming: ActivityDraft | undefined,
  newest: NewestMessage | undefined,
): DraftState {
  const next = settled(state, newest);
  if (!incoming || next.settledParts.has(incoming.partId)) return next;
  if (next.shown?.partId === incoming.partId) {
    return next.shown.text === incoming.text ? next : { ...next, shown: incoming };
  }
  return { ...next, shown: incoming, baseline: newest?.id };
}

function settled(state: DraftState, newest: NewestMessage | undefined): DraftState {
  const { shown, baseline, settledParts } = state;
  if (!shown || !newest || newest.id === baseline) return state;
  if (!draftSettledBy(shown, newest.text)) return state;
  return { settledParts: new Set([...settledParts, shown.partId]), settledBy: newest.id };
}

/** The reply that the agent is writing, until the log holds it as a message. */
export function useLiveDraft(
  incoming: ActivityDraft | undefined,
  newest: NewestMessage | undefined,
  holdMs = DRAFT_HOLD_MS,
): Pick<DraftState, "shown" | "settledBy"> {
  const state = useRef(NO_DRAFT);
  const [, redraw] = useState(0);
  state.current = nextDraft(state.current, incoming, newest);
  const { shown, settledBy } = state.current;
  const isHeld = shown !== undefined && incoming?.partId !== shown.partId;
  useEffect(() => {
    if (!isHeld) return;
    const timer = setTimeout(() => {
      state.current = { ...state.current, shown: undefined };
      redraw((times) => times + 1);
    }, holdMs);
    return () => clearTimeout(timer);
  }, [isHeld, holdMs]);
  return { shown, settledBy };
}

/** Sorts after every event of the log, whose ids have no "~". */
export const draftId = ({ partId }: ActivityDraft) => `~draft:${partId}`;
