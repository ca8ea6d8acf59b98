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

/** Does what each key press asks of the list. Every other key goes on to whom it belongs. */
export function useIssueListKeys(hasTargets: boolean, act: (action: KeyAction) => void): void {
  const press = useEffectEvent((event: KeyboardEvent) => {
    if (event.defaultPrevented) return;
    const typing = isTypingTarget(event.target);
    const action = resolveKey(event, { typing, filterKey: true });
    if (!action || (action.kind !== "escape" && belongsElsewhere(event))) return;
    if (!hasTargets && ON_ISSUES.has(action.kind)) return;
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
