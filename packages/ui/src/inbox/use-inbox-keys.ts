import type { InboxChange, InboxRow } from "@quillmere/schema/inbox.ts";
import { useEffect, useEffectEvent } from "react";
import { isComposing, isTypingTarget } from "../keyboard/typing.ts";
import { belongsElsewhere } from "../screen/list-keys.ts";
import { forwardTargetOf, linkOf } from "./inbox-model.ts";
import { focusOpenRow } from "./open-row.ts";

/** What a key press asks of the Inbox. */
export type InboxDeed =
  | { do: "read all" | "forward" | "reply" }
  | { do: "open"; href: string; newTab: boolean }
  | { do: "select"; key: string }
  | { do: "change"; change: InboxChange };

const STEPS = new Map([
  ["j", 1],
  ["arrowdown", 1],
  ["k", -1],
  ["arrowup", -1],
]);

interface Place {
  current: InboxRow | undefined;
  shown: readonly InboxRow[];
  isDeletedBox: boolean;
}

type Press = Pick<KeyboardEvent, "key" | "code" | "altKey" | "ctrlKey" | "metaKey" | "shiftKey">;

function inboxDeed(press: Press, place: Place): InboxDeed | undefined {
  const { altKey, ctrlKey, metaKey, shiftKey } = press;
  const { current, isDeletedBox } = place;
  const hasMod = ctrlKey || metaKey;
  // Option changes characters: the physical key counts.
  if (altKey && !hasMod && press.code === "KeyU" && !isDeletedBox) return { do: "read all" };
  if (press.key === "Enter" && !altKey && !shiftKey) {
    const href = current && linkOf(current);
    return href ? { do: "open", href, newTab: hasMod } : undefined;
  }
  if (altKey || hasMod || !current) return undefined;
  return walk(press.key, current, place.shown) ?? onRow(press.key, current, isDeletedBox);
}

function walk(key: string, current: InboxRow, shown: readonly InboxRow[]): InboxDeed | undefined {
  const step = STEPS.get(key.toLowerCase());
  if (!step) return undefined;
  const next = shown[shown.indexOf(current) + step] ?? current;
  return { do: "select", key: next.key };
}

function onRow(key: string, row: InboxRow, isDeletedBox: boolean): InboxDeed | undefined {
  const { read, flagged, archived } = row.state;
  const name = key.toLowerCase();
  if (name === "r") return { do: "reply" };
  if (["#", "delete", "backspace"].includes(name)) {
    return { do: "change", change: { deleted: !isDeletedBox } };
  }
  if (isDeletedBox) return undefined;
  if (name === "e") return { do: "change", change: { archived: !archived } };
  if (name === "u") return { do: "change", change: { read: !read } };
  if (name === "s") return { do: "change", change: { flagged: !flagged } };
  return name === "f" && forwardTargetOf(row) ? { do: "forward" } : undefined;
}

/** Listens to the whole window. `onDeed` says whether it did something with the press. */
export function useInboxKeys(place: Place, onDeed: (deed: InboxDeed) => boolean): void {
  const press = useEffectEvent((event: KeyboardEvent) => {
    if (event.defaultPrevented || isComposing(event) || isTypingTarget(event.target)) return;
    if (belongsElsewhere(event)) return;
    const deed = inboxDeed(event, place);
    if (!deed) return;
    // What was pressed before would else take the Return that is meant for the row.
    if (deed.do === "select" || deed.do === "change") focusOpenRow();
    if (onDeed(deed)) event.preventDefault();
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => press(event);
    window.addEventListener("keydown", listen);
    return () => window.removeEventListener("keydown", listen);
  }, []);
}
