import { isTextField } from "./typing.ts";

/** A field that has not come by then never will. */
const LONGEST_WAIT_MS = 2_000;

/**
 * Holds the letters of somebody who types before the field that they asked for is there, and writes
 * them into it. Until then they would be lost, or run what single letters mean on the screen behind.
 */
export function holdLetters(): void {
  if (isTextField(document.activeElement)) return;
  let letters = "";
  const waiting = new AbortController();
  const { signal } = waiting;
  const end = () => waiting.abort();
  const hold = (event: KeyboardEvent) => {
    if (event.key.length > 1 || event.ctrlKey || event.metaKey || event.altKey) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    letters += event.key;
  };
  const write = ({ target }: FocusEvent) => {
    if (!isTextField(target)) return;
    end();
    // Whoever gives the focus may still place the caret.
    if (letters) queueMicrotask(() => document.execCommand("insertText", false, letters));
  };
  window.addEventListener("keydown", hold, { capture: true, signal });
  window.addEventListener("focusin", write, { signal });
  window.addEventListener("pointerdown", end, { signal });
  const timer = setTimeout(end, LONGEST_WAIT_MS);
  signal.addEventListener("abort", () => clearTimeout(timer));
}
