import type { ReactNode } from "react";

export interface MenuAction {
  label: string;
  icon?: ReactNode;
  testId?: string;
  onSelect: () => void;
  disabled?: boolean;
  /** It destroys something. */
  danger?: boolean;
  /** The choice that holds now. */
  checked?: boolean;
  /** Keys that do the same, as the reader's keyboard labels them. */
  keys?: string;
}

export interface MenuSubmenu {
  label: string;
  icon?: ReactNode;
  testId?: string;
  submenu: readonly MenuEntry[];
}

/** A quiet text between the entries. */
interface MenuNote {
  note: string;
}

export type MenuEntry = "separator" | MenuAction | MenuSubmenu | MenuNote;

export function isAction(entry: MenuEntry): entry is MenuAction {
  return typeof entry === "object" && "onSelect" in entry;
}

export function isSubmenu(entry: MenuEntry): entry is MenuSubmenu {
  return typeof entry === "object" && "submenu" in entry;
}
