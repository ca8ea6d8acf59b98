import { isTextField } from "./typing.ts";

/** Who still has the focus by then is the field that was asked for: it was open already. */
const SETTLED_MS = 400;
/** A field that has not come by then never will. */
const LONGEST_WAIT_MS = 2_000;

/**
 * Holds the letters of somebody who types before the field that they asked for is there, and writes
 * them into it. Until then they would be lost, or stand in the field that they came from.
 */
export function holdLetters(): void {
  const before = document.activeElement;
  let letters = "";
  const waiting = new AbortController();
  const { signal } = waiting;
  const hold = (event: KeyboardEvent) => {
    if (event.key.length > 1 || event.ctrlKey || event.metaKey || event.altKey) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    letters += event.key;
  };
  const write = () => {
    waiting.abort();
    // Whoever gives the focus may still place the caret.
    queueMicrotask(() => letters && document.execCommand("insertText", false, letters));
  };
  const writeInto = (field: unknown) => isTextField(field) && write();
  window.addEventListener("keydown", hold, { capture: true, signal });
  window.addEventListener("focusin", ({ target }) => writeInto(target), { signal });
  window.addEventListener("pointerdown", write, { signal });
  const timers = [
    setTimeout(() => before === document.activeElement && writeInto(before), SETTLED_MS),
    setTimeout(write, LONGEST_WAIT_MS),
  ];
  signal.addEventListener("abort", () => timers.forEach(clearTimeout));
}
