import { useEffect, useEffectEvent } from "react";
import { type KeyAction, resolveKey } from "../issues/issue-keys.ts";
import { escapeLeavesField, isTypingTarget } from "../keyboard/typing.ts";
import { belongsElsewhere } from "../screen/list-keys.ts";

/** What a list of issues does at a key, for one issue's page. `act` answers whether the key was its. */
export function useIssuePageKeys(blocked: boolean, act: (action: KeyAction) => boolean): void {
  const press = useEffectEvent((event: KeyboardEvent) => {
    if (blocked || event.defaultPrevented) return;
    if (escapeLeavesField(event) || belongsElsewhere(event)) return;
    const action = resolveKey(event, { typing: isTypingTarget(event.target) });
    if (action && act(action)) event.preventDefault();
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => press(event);
    window.addEventListener("keydown", listen);
    return () => window.removeEventListener("keydown", listen);
  }, []);
}
