import { useState } from "react";
import { useDraft } from "./use-draft.ts";

/**
 * The text of a value that is edited in place. What is half written, or was refused, outlives the
 * field and the page: the next edit begins with it.
 */
export function useKeptText(draftKey: string, value: string) {
  const [kept, keep] = useDraft(draftKey);
  const [text, setText] = useState<string | undefined>(kept || undefined);
  return {
    /** Undefined while nobody edits. */
    text,
    open: () => setText(kept || value),
    write: (next: string) => {
      setText(next);
      keep(next);
    },
    close: () => {
      setText(undefined);
      keep("");
    },
    keep,
  };
}
