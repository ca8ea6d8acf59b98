/** Scrolls no further than it takes to see a part of the page whole. A `ref` that does so at once. */
export const showWhole = (part: HTMLElement | null): void =>
  part?.scrollIntoView?.({ block: "nearest" });
