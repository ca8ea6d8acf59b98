import { isComposing } from "../keyboard/typing.ts";

export const FIELD_TITLE = {
  status: "Status",
  assignee: "Assignee",
  priority: "Priority",
  label: "Labels",
  project: "Project",
  team: "Team",
} as const;
/** What a menu can set on issues. */
export type PropertyField = keyof typeof FIELD_TITLE;

/** What a key asks of a list of issues. */
export type KeyAction =
  | {
      kind:
        | "escape"
        | "selectAll"
        | "delete"
        | "openInNewTab"
        | "open"
        | "search"
        | "help"
        | "create"
        | "toggleSelect"
        | "dispatch"
        | "layout"
        | "filter";
    }
  | { kind: "move"; delta: 1 | -1 }
  | { kind: "edge"; to: "first" | "last" }
  | { kind: "picker"; field: PropertyField };

/** The letters that open a menu of choices. */
const PICKERS = new Map<string, PropertyField>([
  ["s", "status"],
  ["a", "assignee"],
  ["p", "priority"],
  ["l", "label"],
  ["m", "project"],
]);

const NAMED_KEYS = new Map<string, KeyAction>([
  ["ArrowDown", { kind: "move", delta: 1 }],
  ["ArrowUp", { kind: "move", delta: -1 }],
  ["Enter", { kind: "open" }],
  ["Home", { kind: "edge", to: "first" }],
  ["End", { kind: "edge", to: "last" }],
  ["/", { kind: "search" }],
  ["?", { kind: "help" }],
]);

const LETTERS = new Map<string, KeyAction>([
  ["j", { kind: "move", delta: 1 }],
  ["k", { kind: "move", delta: -1 }],
  ["c", { kind: "create" }],
  ["x", { kind: "toggleSelect" }],
  ["o", { kind: "open" }],
  ["d", { kind: "dispatch" }],
  ["v", { kind: "layout" }],
]);

/** As the sheet of shortcuts teaches them. */
export const SHORTCUTS: readonly { keys: readonly string[]; action: string }[] = [
  { keys: ["C"], action: "New issue" },
  { keys: ["J", "K"], action: "Move down / up" },
  { keys: ["enter"], action: "Open the focused issue" },
  { keys: ["X"], action: "Select; shift-click selects a range" },
  { keys: ["S"], action: "Status" },
  { keys: ["A"], action: "Assignee" },
  { keys: ["P"], action: "Priority" },
  { keys: ["L"], action: "Label" },
  { keys: ["M"], action: "Move to a project" },
  { keys: ["D"], action: "Dispatch to an agent" },
  { keys: ["V"], action: "Switch between list and board" },
  { keys: ["mod+backspace"], action: "Delete from Quillmere" },
  { keys: ["/"], action: "Filter this list" },
  { keys: ["esc"], action: "Back out one level" },
];

type KeyPress = Pick<
  KeyboardEvent,
  "key" | "metaKey" | "ctrlKey" | "altKey" | "shiftKey" | "isComposing" | "keyCode"
>;

export interface KeyPlace {
  /** The key belongs to a field. */
  typing: boolean;
  /** Whether F opens the filters. */
  filterKey?: boolean;
}

/** What a press means for a list of issues; undefined for a key that is not the list's. */
export function resolveKey(
  press: KeyPress,
  { typing, filterKey }: KeyPlace,
): KeyAction | undefined {
  if (isComposing(press)) return undefined;
  const { key, metaKey, ctrlKey, altKey } = press;
  if (key === "Escape") return { kind: "escape" };
  if (typing) return undefined;
  if (metaKey || ctrlKey || altKey) return withModifier(press);

  const letter = key.toLowerCase();
  const field = PICKERS.get(letter);
  if (field) return { kind: "picker", field };
  if (letter === "f" && filterKey) return { kind: "filter" };
  return NAMED_KEYS.get(key) ?? LETTERS.get(letter);
}

function withModifier({
  key,
  altKey,
  ctrlKey,
  metaKey,
  shiftKey,
}: KeyPress): KeyAction | undefined {
  if (!(ctrlKey || metaKey)) return undefined;
  if (key.toLowerCase() === "a") return { kind: "selectAll" };
  if (altKey) return undefined;
  if (key === "Backspace") return { kind: "delete" };
  return key === "Enter" && !shiftKey ? { kind: "openInNewTab" } : undefined;
}
