import { useEffect, useEffectEvent, useRef, useState } from "react";
import { isComposing, isInSelect, isTextField } from "../keyboard/typing.ts";
import { useVisit } from "./visit.ts";

/** Keys inside these belong to them. */
const OWN_KEYS = "[role='menu'], [role='dialog'], [role='listbox']";
/** These take the arrows alone: who has just chosen a filter walks on with J and K. */
const OWN_ARROWS = "[role='radiogroup'], [role='tablist']";

export type OpenRow = (id: string, how: { newTab: boolean }) => void;

/** What a key press does to a list: the row to focus (none clears it) or the one to open. */
type ListMove = { focus: string | undefined } | { open: string; newTab: boolean };

/**
 * J, K and the arrows walk through a list, Return opens the focused row, in a new tab with Command or
 * Control held, and Escape lets go of it. The focus stays on its row when the rows change their order.
 */
export function useListKeys(ids: readonly string[], open: OpenRow) {
  const visit = useVisit();
  const [focusedId, setFocusedId] = useState(visit.focusedId);
  useEffect(() => {
    visit.focusedId = focusedId;
  }, [visit, focusedId]);
  if (focusedId !== undefined && !ids.includes(focusedId)) setFocusedId(undefined);

  const press = useEffectEvent((event: KeyboardEvent) => {
    if (event.defaultPrevented || isComposing(event) || belongsElsewhere(event)) return;
    const move = listMove(event, ids, focusedId);
    if (!move) return;
    event.preventDefault();
    if ("open" in move) return open(move.open, { newTab: move.newTab });
    setFocusedId(move.focus);
    const { target } = event;
    // A button pressed before would else take the Return that is meant for the row.
    if (target instanceof HTMLElement && !target.matches("[data-focused]")) target.blur();
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => press(event);
    window.addEventListener("keydown", listen);
    return () => window.removeEventListener("keydown", listen);
  }, []);

  return { focusedId, setFocusedId };
}

/** Whether a press is meant for what has the focus, and not for the list around it. */
export function belongsElsewhere({ key, target }: KeyboardEvent): boolean {
  if (isTextField(target) || isInSelect(target)) return true;
  if (!(target instanceof Element) || key === "Escape") return false;
  if (target.closest(OWN_KEYS)) return true;
  if (key.startsWith("Arrow")) return target.closest(OWN_ARROWS) !== null;
  return key === "Enter" && isOtherControl(target);
}

/** Return on a button or link does what that says, but for the focused row and its link. */
function isOtherControl(target: Element): boolean {
  const control = target.closest("button, a, [role='menuitem']");
  return control !== null && !control.matches("[data-focused], [data-focused] a");
}

/** What a press means for a list with these rows; nothing for every other key. */
function listMove(
  { key, altKey, ctrlKey, metaKey }: KeyboardEvent,
  ids: readonly string[],
  focusedId: string | undefined,
): ListMove | undefined {
  if (key === "Enter" && focusedId !== undefined && !altKey) {
    return { open: focusedId, newTab: ctrlKey || metaKey };
  }
  if (altKey || ctrlKey || metaKey) return undefined;
  if (key === "Escape") return focusedId === undefined ? undefined : { focus: undefined };

  const index = focusedId === undefined ? -1 : ids.indexOf(focusedId);
  const isDown = key === "j" || key === "ArrowDown";
  if (ids.length === 0 || !(isDown || key === "k" || key === "ArrowUp")) return undefined;
  return { focus: ids[isDown ? Math.min(index + 1, ids.length - 1) : Math.max(index - 1, 0)] };
}

/** Whether the focus is on nothing but the screen around the row. */
export const isFocusFree = (row: Element) => document.activeElement?.contains(row) === true;

/**
 * Keeps the focused row in view, and gives it the page's focus: so it is read out. A button that was
 * pressed keeps that, for it may be pressed again.
 */
export function useScrollFocused(focusedId: string | undefined, attribute = "data-focused"): void {
  // Who comes back to this row finds the list as they left it, also scrolled away from there.
  const left = useRef(useVisit().focusedId);
  const last = useRef<Element>(null);
  useEffect(() => {
    const isAsLeft = focusedId === left.current;
    left.current = undefined;
    if (focusedId === undefined) return;
    const row = document.querySelector<HTMLElement>(`[${attribute}]`);
    if (!isAsLeft) row?.scrollIntoView({ block: "nearest" });
    if (!row || !(isFocusFree(row) || document.activeElement === last.current)) return;
    last.current = row;
    if (row.tabIndex < 0) row.tabIndex = -1; // a row that is no link takes it too
    row.focus({ preventScroll: true });
  }, [focusedId, attribute]);
}
