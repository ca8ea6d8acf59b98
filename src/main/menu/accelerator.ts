import { combosFor, type KeymapAction } from "@quillmere/session-runtime/keymap.ts";

const WORDS = new Map([
  ["mod", "CmdOrCtrl"],
  ["ctrl", "Ctrl"],
  ["alt", "Alt"],
  ["shift", "Shift"],
  ["tab", "Tab"],
  ["enter", "Return"],
]);

/** The first key of an action on the desktop, as menus write it: "Shift+CmdOrCtrl+T". */
export function acceleratorFor(action: KeymapAction): string | undefined {
  const [combo] = combosFor(action, "desktop");
  return combo && accelerator(combo);
}

export function accelerator(combo: string): string {
  const wordFor = (part: string) =>
    WORDS.get(part) ?? (part.length === 1 ? part.toUpperCase() : part);
  return combo.split("+").map(wordFor).join("+");
}
