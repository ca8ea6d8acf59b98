/** A name that would reach out of the text stands on its caret's other side. */
export function flipAtEdge(name: HTMLElement, text: Element | null): void {
  name.removeAttribute("data-flipped");
  const edge = text?.getBoundingClientRect().right ?? 0;
  name.toggleAttribute("data-flipped", name.getBoundingClientRect().right > edge);
}
