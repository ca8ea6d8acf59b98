/**
 * Remembers what has the focus now; the answer gives it back there, without moving the page.
 * A layer calls it at its first drawing, `useState(focusReturn)`, before anything in it has the focus.
 */
export function focusReturn(): () => void {
  const focused = document.activeElement;
  return () => {
    if (focused instanceof HTMLElement) focused.focus({ preventScroll: true });
  };
}
