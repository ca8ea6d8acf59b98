import { combosFor, KEYMAP } from "@quillmere/session-runtime/keymap.ts";
import { formatShortcut, type Platform } from "@quillmere/ui/keyboard/shortcuts.ts";

export interface ShortcutRow {
  keys: string;
  label: string;
}

/** The same on every platform. */
export const LIST_KEYS: readonly ShortcutRow[] = [
  { keys: "J / K", label: "Move focus" },
  { keys: "↩", label: "Open" },
  { keys: "⌘↩", label: "Open in new tab" },
  { keys: "X", label: "Select" },
  { keys: "1, 2, 3 then ↩", label: "Answer a permission prompt" },
  { keys: "Esc", label: "Close, leave the field, or clear the selection" },
];

/** Every key of the window, as the reader's keyboard labels it. */
export function windowKeys(platform: Platform): ShortcutRow[] {
  const keysOf = (combo: string) => formatShortcut(combo, platform);
  return [
    ...KEYMAP.flatMap(({ action, label }) => {
      const [combo] = combosFor(action, "desktop");
      return combo ? [{ keys: keysOf(combo), label }] : [];
    }),
    { keys: `${keysOf("mod+1")} to ${keysOf("mod+8")}`, label: "Go to tab 1 to 8" },
    { keys: keysOf("mod+9"), label: "Go to the last tab" },
  ];
}
