import { useRef, useState } from "react";
import type { ConversationViewModel } from "../fold/view.ts";
import type { ThreadControls } from "./conversation-thread.tsx";
import { type EventFocus, itemOfEvent, type ThreadHistory, useFlash } from "./use-event-focus.ts";

const LOST_MS = 10_000;
const FURTHER_BACK = "That message is further back. Scroll up to find it.";
const CUT = "Only the newest part of this conversation is selected.";
const NOT_HERE = "That message is not in this session.";

export interface ThreadPlaceOptions {
  view: ConversationViewModel;
  history?: ThreadHistory;
  /** The event that the page was opened at. */
  focusEventId?: string | null;
  onFocused?: () => void;
  /** Whether the thread is in sight, and the way to it where it is not. */
  isShown: boolean;
  onShow: () => void;
}

export type ThreadPlace = ReturnType<typeof useThreadPlace>;

/** The ways to single events of a thread. */
export function useThreadPlace(options: ThreadPlaceOptions) {
  const { view, history, focusEventId, onFocused, isShown, onShow } = options;
  const [flashed, flash] = useFlash();
  /** What was clicked and is not in the part of the thread that is shown. */
  const [sought, setSought] = useState<string>();
  const [lost, tellLost] = useFlash(LOST_MS);
  const thread = useRef<ThreadControls>(null);

  const jump = (id: string) => {
    onShow();
    const item = itemOfEvent(view.items, id);
    if (!item) return setSought(id);
    thread.current?.reveal(item.id);
    flash(item.id);
  };
  const jumpToAnswer = () => {
    const [first] = view.needsInput;
    // Whatever waits for an answer stands in the newest part.
    if (history?.isPast) history.onGoToNewest();
    else if (isShown) return thread.current?.jumpToNeedsInput();
    if (first !== undefined) jump(first);
  };
  const focus: Pick<EventFocus, "eventId" | "onFound" | "onLost" | "onDone"> = {
    eventId: sought ?? focusEventId,
    onFound: flash,
    onLost: (isFurtherBack) => tellLost(isFurtherBack ? FURTHER_BACK : NOT_HERE),
    onDone: sought ? () => setSought(undefined) : onFocused,
  };
  return { jump, jumpToAnswer, thread, focus, tellCut: () => tellLost(CUT), flashed, lost };
}
