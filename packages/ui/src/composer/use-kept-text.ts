import { useCallback, useRef, useState } from "react";
import { useDraft } from "./use-draft.ts";

/**
 * The text of a value that is edited in place. What is half written, or was refused, outlives the
 * field and the page: the next edit begins with it.
 */
export function useKeptText(draftKey: string, value: string) {
  const [kept, keep] = useDraft(draftKey);
  const [text, setText] = useState<string | undefined>(kept || undefined);
  const hadFocus = useRef(false);
  const opener = useCallback((button: HTMLElement | null) => {
    if (hadFocus.current && document.activeElement === document.body) button?.focus();
    hadFocus.current = false;
  }, []);
  return {
    /** Undefined while nobody edits. */
    text,
    /** For the button that opens the field: it gets the focus that goes with that. */
    opener,
    open: () => setText(kept || value),
    write: (next: string) => {
      setText(next);
      keep(next);
    },
    close: () => {
      hadFocus.current = document.activeElement !== document.body;
      setText(undefined);
      keep("");
    },
    keep,
  };
}
