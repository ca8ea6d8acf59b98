import { useRef } from "react";

/**
 * Whether the person went to the end of a line of a text box. For them it stays that, whatever others write
 * behind the caret: Enter then breaks the line behind all of it.
 */
export function useEndOfLine() {
  /** The caret, while it is there. */
  const place = useRef<number>(undefined);
  return {
    /** The person went there. The browser tells the same of a caret that only moved along. */
    went(text: string, caret: number) {
      const isEnd = caret === place.current || (text[caret] ?? "\n") === "\n";
      place.current = isEnd ? caret : undefined;
    },
    /** What the person or others wrote has moved the caret. */
    moved(caret: number) {
      if (place.current !== undefined) place.current = caret;
    },
    /** Puts the caret where Enter breaks the line. */
    enter(box: HTMLTextAreaElement) {
      const { value, selectionStart: start, selectionEnd: caret } = box;
      const end = `${value}\n`.indexOf("\n", caret);
      if (start === caret && caret === place.current) box.setSelectionRange(end, end);
    },
  };
}
