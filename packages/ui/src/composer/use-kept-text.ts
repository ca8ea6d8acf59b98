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
  const { opener, leaveForm } = useOpener();
  return {
    /** Undefined while nobody edits. */
    text,
    /** For the button that opens the field. */
    opener,
    open: () => setText(kept || value),
    write: (next: string) => {
      setText(next);
      keep(next);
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
