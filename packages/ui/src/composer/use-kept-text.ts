import { useState } from "react";
import { useOpener } from "../keyboard/use-opener.ts";
import { useDraft } from "./use-draft.ts";

/**
 * The text of a value that is edited in place. What is half written, or was refused, outlives the
 * field and the page: the next edit begins with it.
 */
export function useKeptText(draftKey: string, value: string) {
  const [kept, keep] = useDraft(draftKey);
  const [text, setText] = useState<string | undefined>(kept || undefined);
  const [began, setBegan] = useState(value);
  const isSame = (one: string, other: string) => one.trim() === other.trim();
  const { opener, leaveForm } = useOpener();
  return {
    /** Undefined while nobody edits. */
    text,
    /** The value as the edit found it. */
    began,
    /** Whether there is something to save: somebody else may have changed the value since the edit began. */
    isChanged: text !== undefined && !isSame(text, began) && !isSame(text, value),
    /** For the button that opens the field. */
    opener,
    open: () => {
      setBegan(value);
      setText(kept || value);
    },
    write: (next: string) => {
      setText(next);
      keep(isSame(next, began) ? "" : next);
    },
    /** Given up or saved. Who has left the field and come back may have written on by then. */
    close: () => {
      leaveForm();
      setText(undefined);
      keep((latest) => (latest === text ? "" : latest));
    },
    /** Keeps a text that was refused, unless another one has been begun. */
    keep: (refused: string) => keep((latest) => latest || refused),
  };
}
