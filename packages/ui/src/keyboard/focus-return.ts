/**
 * Remembers what has the focus now; the answer gives it back there, without moving the page. Who took
 * it meanwhile, such as a screen that the layer led to, keeps it.
 * A layer calls it at its first drawing, `useState(focusReturn)`, before anything in it has the focus;
 * a field calls it before a wait that may take the focus from it.
 */
export function focusReturn(): () => void {
  const focused = document.activeElement;
  return () => {
    const isFree = document.activeElement === document.body;
    if (isFree && focused instanceof HTMLElement) focused.focus({ preventScroll: true });
  };
}
