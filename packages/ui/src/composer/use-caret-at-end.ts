import { type RefObject, useEffect } from "react";

/** The browser puts the caret before words that are there already: whoever comes back goes on behind them. */
export function useCaretAtEnd(field: RefObject<HTMLTextAreaElement | null>): void {
  useEffect(() => {
    const { current } = field;
    current?.setSelectionRange(current.value.length, current.value.length);
  }, [field]);
}
