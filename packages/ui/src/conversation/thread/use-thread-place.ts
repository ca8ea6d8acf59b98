import { useCallback, useRef, useState } from "react";
import { useShellCommand } from "../../keyboard/shell-command.ts";
import type { FileTarget } from "../../session/changes/open-files.ts";
import type { ConversationViewModel } from "../fold/view.ts";
import type { ThreadControls } from "./conversation-thread.tsx";
import type { SessionPageView } from "./page-views.ts";
import { type EventFocus, itemOfEvent, type ThreadHistory, useFlash } from "./use-event-focus.ts";

const LOST_MS = 10_000;
const FURTHER_BACK = "That message is further back. Scroll up to find it.";
const NOT_HERE = "That message is not in this session.";

interface Place {
  tab: SessionPageView;
  openAt?: FileTarget;
}

export interface PagePlaceOptions {
  view: ConversationViewModel;
  history?: ThreadHistory;
  /** The event that the page was opened at. */
  focusEventId?: string | null;
  onFocused?: () => void;
}

/** Which part of a session's page is shown, and the ways to single events of its thread. */
export function usePagePlace({ view, history, focusEventId, onFocused }: PagePlaceOptions) {
  const [{ tab, openAt }, setPlace] = useState<Place>({ tab: "conversation" });
  const [flashed, flash] = useFlash();
  /** What was clicked and is not in the part of the thread that is shown. */
  const [sought, setSought] = useState<string>();
  const [lost, tellLost] = useFlash(LOST_MS);
  const thread = useRef<ThreadControls>(null);

  const showTab = (shown: SessionPageView) => setPlace({ tab: shown });
  useShellCommand("toggle-changes", () => showTab(tab === "changes" ? "conversation" : "changes"));
  const showChanges = useCallback(
    (path?: string) =>
      setPlace({ tab: "changes", openAt: path === undefined ? undefined : { path } }),
    [],
  );
  const jump = (id: string) => {
    showTab("conversation");
    const item = itemOfEvent(view.items, id);
    if (!item) return setSought(id);
    thread.current?.reveal(item.id);
    flash(item.id);
  };
  const jumpToAnswer = () => {
    const [first] = view.needsInput;
    // Whatever waits for an answer stands in the newest part.
    if (history?.isPast) history.onGoToNewest();
    else if (tab === "conversation") return thread.current?.jumpToNeedsInput();
    if (first !== undefined) jump(first);
  };
  const focus: Pick<EventFocus, "eventId" | "onFound" | "onLost" | "onDone"> = {
    eventId: sought ?? focusEventId,
    onFound: flash,
    onLost: (isFurtherBack) => tellLost(isFurtherBack ? FURTHER_BACK : NOT_HERE),
    onDone: sought ? () => setSought(undefined) : onFocused,
  };
  return { tab, openAt, showTab, showChanges, jump, jumpToAnswer, thread, focus, flashed, lost };
}
