/**
 * The app's keyboard shortcuts: the one table behind the windows' keys, the menu and the sheet of
 * shortcuts. In a combo "mod" is Command on macOS and Control elsewhere; the last part is the key.
 */
export interface KeymapRow {
  action: string;
  label: string;
  /** The combo in the web app. */
  web?: string;
  desktop?: string;
  /** Further combos on the desktop, so that fingers used to the web app find them too. */
  desktopAliases?: readonly string[];
}

export const KEYMAP = [
  { action: "palette", label: "Command palette", desktop: "mod+k" },
  {
    action: "wendrel",
    label: "Wendrel",
    web: "alt+j",
    desktop: "mod+j",
    desktopAliases: ["alt+j"],
  },
  { action: "newSession", label: "New session", desktop: "mod+n" },
  { action: "newIssue", label: "New issue", desktop: "alt+mod+n" },
  { action: "newTab", label: "New tab", web: "alt+t", desktop: "mod+t", desktopAliases: ["alt+t"] },
  {
    action: "closeTab",
    label: "Close tab",
    web: "alt+w",
    desktop: "mod+w",
    desktopAliases: ["alt+w"],
  },
  {
    action: "reopenTab",
    label: "Reopen closed tab",
    web: "alt+shift+t",
    desktop: "shift+mod+t",
    desktopAliases: ["alt+shift+t"],
  },
  {
    action: "nextTab",
    label: "Next tab",
    web: "alt+]",
    desktop: "ctrl+tab",
    desktopAliases: ["alt+]"],
  },
  {
    action: "prevTab",
    label: "Previous tab",
    web: "alt+[",
    desktop: "ctrl+shift+tab",
    desktopAliases: ["alt+["],
  },
  { action: "newWindow", label: "New window", desktop: "shift+mod+n" },
  { action: "closeWindow", label: "Close window", desktop: "shift+mod+w" },
  { action: "back", label: "Back", desktop: "mod+[" },
  { action: "forward", label: "Forward", desktop: "mod+]" },
  { action: "nextNeedsYou", label: "Next session that needs you", desktop: "shift+mod+]" },
  { action: "prevNeedsYou", label: "Previous session that needs you", desktop: "shift+mod+[" },
  { action: "toggleSidebar", label: "Toggle sidebar", desktop: "mod+b" },
  { action: "toggleChanges", label: "Toggle the Changes panel", desktop: "shift+mod+d" },
  { action: "find", label: "Find in this view", web: "alt+f", desktop: "mod+f" },
  { action: "settings", label: "Settings", desktop: "mod+," },
  { action: "shortcuts", label: "Keyboard shortcuts", desktop: "mod+/" },
  { action: "copyLink", label: "Copy link", desktop: "shift+mod+c" },
] as const satisfies readonly KeymapRow[];

export type KeymapAction = (typeof KEYMAP)[number]["action"];

/** The combos of an action, the one to show first. */
export function combosFor(action: string, host: "web" | "desktop"): string[] {
  const row: KeymapRow | undefined = KEYMAP.find((one) => one.action === action);
  const aliases = host === "desktop" ? row?.desktopAliases : undefined;
  return [row?.[host] ?? [], aliases ?? []].flat();
}
