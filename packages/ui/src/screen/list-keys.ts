import { useEffect, useEffectEvent, useState } from "react";
import { isComposing, isTextField } from "../keyboard/typing.ts";

export type OpenRow = (id: string, how: { newTab: boolean }) => void;

/** What a key press does to a list: the row to focus (none clears it) or the one to open. */
export type ListMove = { focus: string | undefined } | { open: string; newTab: boolean };

/** Keys inside these belong to them. */
const OWN_KEYS = "[role='menu'], [role='radiogroup'], [role='dialog'], [role='listbox']";

/** What a press means for a list with these rows; nothing for every other key. */
export function listMove(
  press: KeyboardEvent,
  ids: readonly string[],
  focusedId: string | undefined,
): ListMove | undefined {
  const { key, altKey, ctrlKey, metaKey } = press;
  const index = focusedId === undefined ? -1 : ids.indexOf(focusedId);
  if (key === "Enter" && focusedId !== undefined && !altKey) {
    return { open: focusedId, newTab: ctrlKey || metaKey };
  }
  if (altKey || ctrlKey || metaKey) return undefined;
  if (key === "Escape") return focusedId === undefined ? undefined : { focus: undefined };
  if (ids.length === 0) return undefined;
  if (key === "j" || key === "ArrowDown")
    return { focus: ids[Math.min(index + 1, ids.length - 1)] };
  if (key === "k" || key === "ArrowUp") return { focus: ids[Math.max(index - 1, 0)] };
  return undefined;
}

/**
 * J, K and the arrows walk through a list, Return opens the focused row, in a new tab with Command or
 * Control held, and Escape lets go of it. The focus stays on its row when the rows change their order.
 */
export function useListKeys(ids: readonly string[], open: OpenRow) {
  const [focusedId, setFocusedId] = useState<string>();
  if (focusedId !== undefined && !ids.includes(focusedId)) setFocusedId(undefined);

  const press = useEffectEvent((event: KeyboardEvent) => {
    if (event.defaultPrevented || isComposing(event) || belongsElsewhere(event)) return;
    const move = listMove(event, ids, focusedId);
    if (!move) return;
    event.preventDefault();
    if ("open" in move) open(move.open, { newTab: move.newTab });
    else setFocusedId(move.focus);
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => press(event);
    window.addEventListener("keydown", listen);
    return () => window.removeEventListener("keydown", listen);
  }, []);

  return { focusedId, setFocusedId };
}

function belongsElsewhere({ key, target }: KeyboardEvent): boolean {
  if (isTextField(target) || target instanceof HTMLSelectElement) return true;
  if (!(target instanceof Element) || key === "Escape") return false;
  return target.closest(OWN_KEYS) !== null || (key === "Enter" && isOtherControl(target));
}

/** Return on a button or link does what that says, but for the focused row and its link. */
function isOtherControl(target: Element): boolean {
  const control = target.closest("button, a, [role='menuitem']");
  return control !== null && !control.matches("[data-focused], [data-focused] a");
}

/** Keeps the focused row in view. */
export function useScrollFocused(focusedId: string | undefined, attribute = "data-focused"): void {
  useEffect(() => {
    if (focusedId === undefined) return;
    document.querySelector(`[${attribute}]`)?.scrollIntoView({ block: "nearest" });
  }, [focusedId, attribute]);
}
