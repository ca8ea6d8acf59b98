/** Gives the page's focus to the open row: the next key, Return or Tab, goes on from there. */
export function focusOpenRow(): void {
  document.querySelector<HTMLElement>("[data-open-row]")?.focus({ preventScroll: true });
}

export function focusOpenBox(): void {
  const boxes = document.querySelector("[role='tablist'][aria-label='Inbox boxes']");
  boxes?.querySelector<HTMLElement>("[aria-selected='true']")?.focus({ preventScroll: true });
}
