/**
 * Scrolls until an element stands at the top of its view. What is first drawn on the way there moves
 * it: so the last step follows at the end, unless the person has scrolled or gone on by then.
 */
export function bringToTop(element: Element | undefined, behavior: ScrollBehavior): void {
  // What the same press opened has its room by then.
  requestAnimationFrame(() => {
    element?.scrollIntoView({ block: "start", behavior });
    if (behavior !== "smooth") return;
    const end = new AbortController();
    const options = { capture: true, passive: true, signal: end.signal };
    const settle = () => {
      end.abort();
      element?.scrollIntoView({ block: "start", behavior: "instant" });
    };
    document.addEventListener("scrollend", settle, options);
    for (const act of ["wheel", "pointerdown", "keydown"]) {
      document.addEventListener(act, () => end.abort(), options);
    }
  });
}
