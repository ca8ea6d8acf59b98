import { useEffect, useEffectEvent } from "react";
import { isTypingTarget } from "../keyboard/typing.ts";
import { belongsElsewhere } from "../screen/list-keys.ts";
import { type KeyAction, resolveKey } from "./issue-keys.ts";

/** What keys do to issues: nothing in an empty list. */
const ON_ISSUES: ReadonlySet<KeyAction["kind"]> = new Set([
  "open",
  "openInNewTab",
  "toggleSelect",
  "picker",
  "dispatch",
  "delete",
]);

export interface IssueListKeys {
  /** Every key goes on. */
  blocked: boolean;
  /** Whether F opens the filters. */
  filterKey: boolean;
  /** There are issues to act on. */
  hasTargets: boolean;
  /** An issue can open in a tab of its own. */
  hasTabs: boolean;
}

/** Does what each key press asks of the list. Every other key goes on to whom it belongs. */
export function useIssueListKeys(keys: IssueListKeys, act: (action: KeyAction) => void): void {
  const press = useEffectEvent((event: KeyboardEvent) => {
    if (keys.blocked || event.defaultPrevented) return;
    const typing = isTypingTarget(event.target);
    const action = resolveKey(event, { typing, filterKey: keys.filterKey });
    if (!action || (action.kind !== "escape" && belongsElsewhere(event))) return;
    if (!keys.hasTargets && ON_ISSUES.has(action.kind)) return;
    if (!keys.hasTabs && action.kind === "openInNewTab") return;
    event.preventDefault();
    act(action);
    const isWalk = action.kind === "move" || action.kind === "edge";
    if (isWalk && event.target instanceof HTMLElement && !event.target.matches("[data-issue]")) {
      // A button pressed before would else take the Return that is meant for the row.
      event.target.blur();
    }
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => press(event);
    window.addEventListener("keydown", listen);
    return () => window.removeEventListener("keydown", listen);
  }, []);
}
