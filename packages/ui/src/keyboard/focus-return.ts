/** What had the focus as the newest layer was drawn. */
let opener: Element | null = null;

/**
 * Remembers what has the focus now; the answer gives it back there, without moving the page. Who took
 * it meanwhile, such as a screen that the layer led to, keeps it.
 * A layer calls it at its first drawing, `useState(focusReturn)`, before anything in it has the focus;
 * a field calls it before a wait that may take the focus from it.
 */
export function focusReturn(): () => void {
  const focused = document.activeElement;
  // Where a layer led to this one, as the palette does, it goes first: then its opener stands in for it.
  const places = [focused, focused?.closest("[role='dialog']") ? opener : null];
  opener = focused;
  return () => {
    const place = places.find((one) => one?.isConnected);
    const isFree = document.activeElement === document.body;
    if (isFree && place instanceof HTMLElement) place.focus({ preventScroll: true });
  };
}
