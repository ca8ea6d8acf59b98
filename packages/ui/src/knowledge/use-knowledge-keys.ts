import { type RefObject, useEffect, useEffectEvent } from "react";
import { useShellCommand } from "../keyboard/shell-command.ts";
import { isComposing, isTypingTarget } from "../keyboard/typing.ts";
import { isFocusFree } from "../screen/list-keys.ts";
import { useVisit } from "../screen/visit.ts";

/** The rows of the index, which the keys walk through. */
const ROWS = "[data-index-row]";

export interface KnowledgeKeys {
  search: RefObject<HTMLInputElement | null>;
  filter: string;
  onClear: () => void;
  onCreate: () => void;
  onOpenTab?: (path: string) => void;
}

/**
 * J, K and the arrows walk through the docs, C makes one, and Find goes to the search. A window with
 * shortcuts of its own finds the search even while these keys are not on.
 */
export function useKnowledgeKeys(isOn: boolean, keys: KnowledgeKeys): void {
  useShellCommand("find", () => findIn(keys));
  const press = useEffectEvent((event: KeyboardEvent) => {
    if (event.defaultPrevented || isComposing(event)) return;
    if (act(event, keys)) event.preventDefault();
  });
  useLeftRow();
  useEffect(() => {
    if (!isOn) return;
    const listen = (event: KeyboardEvent) => press(event);
    window.addEventListener("keydown", listen);
    return () => window.removeEventListener("keydown", listen);
  }, [isOn]);
}

/** Who comes back from a doc goes on from its row. */
function useLeftRow(): void {
  const visit = useVisit();
  useEffect(() => {
    const rows = [...document.querySelectorAll<HTMLElement>(ROWS)];
    const left = rows.find((row) => row.getAttribute("href") === visit.focusedId);
    left?.scrollIntoView({ block: "nearest" });
    if (left && isFocusFree(left)) left.focus();
    const note = ({ target }: FocusEvent) => {
      const row = target instanceof Element && target.closest(ROWS);
      if (row) visit.focusedId = row.getAttribute("href") ?? undefined;
    };
    window.addEventListener("focusin", note);
    return () => window.removeEventListener("focusin", note);
  }, [visit]);
}

function findIn({ search }: KnowledgeKeys): void {
  search.current?.focus();
  search.current?.select();
}

/** Whether the press meant something here. */
function act(event: KeyboardEvent, keys: KnowledgeKeys): boolean {
  const { key, altKey, shiftKey, metaKey, ctrlKey, target } = event;
  const hasMod = metaKey || ctrlKey;
  const isInLayer = target instanceof Element && target.closest("[role='menu'], [role='dialog']");
  if (key === "f" && hasMod && !altKey && !shiftKey && !isInLayer) {
    findIn(keys);
    return true;
  }
  if (isTypingTarget(target)) {
    if (key !== "Escape" || target !== keys.search.current) return false;
    keys.search.current?.blur();
    return true;
  }
  if (key === "Escape" && keys.filter) {
    keys.onClear();
    return true;
  }
  if (isInLayer) return false;
  const row = document.activeElement?.closest(ROWS);
  if (key === "Enter" && hasMod && row instanceof HTMLAnchorElement) {
    keys.onOpenTab?.(row.getAttribute("href") ?? "");
    return keys.onOpenTab !== undefined;
  }
  if (altKey || hasMod) return false;
  if (key === "j" || key === "ArrowDown") return focusRow(row, 1);
  if (key === "k" || key === "ArrowUp") return focusRow(row, -1);
  if (key === "c") keys.onCreate();
  return key === "c";
}

function focusRow(current: Element | null | undefined, step: number): boolean {
  const rows = [...document.querySelectorAll<HTMLElement>(ROWS)];
  const at = current instanceof HTMLElement ? rows.indexOf(current) : -1;
  const next = at < 0 ? 0 : Math.min(Math.max(at + step, 0), rows.length - 1);
  rows[next]?.focus();
  return rows.length > 0;
}
