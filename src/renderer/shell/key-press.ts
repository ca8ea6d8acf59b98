import type { KeymapAction } from "@quillmere/session-runtime/keymap.ts";
import {
  actionFor,
  desktopJump,
  type KeyPress,
  type Platform,
} from "@quillmere/ui/keyboard/shortcuts.ts";
import type { Tab } from "@quillmere/ui/tabs/tab-set.ts";
import type { MenuCommand } from "../../shared/channels.ts";

/** The menu has the keys of the other two: they reach the background process by themselves. */
export type WindowAction = Exclude<KeymapAction, "newWindow" | "closeWindow">;

/** What a key press means to the window: a tab to show, or an action to run. */
export type PressMeaning = { tab: Tab } | { action: WindowAction };

export function meaningOf(
  press: KeyPress,
  platform: Platform,
  tabs: readonly Tab[],
): PressMeaning | undefined {
  const jump = desktopJump(press, platform);
  if (jump !== undefined) {
    const tab = jump === "last" ? tabs.at(-1) : tabs[jump];
    return tab && { tab };
  }
  const action = actionFor(press, "desktop", platform);
  if (!action || action === "newWindow" || action === "closeWindow") return undefined;
  return { action };
}

/** The same actions as the menu's items name them. */
export const COMMAND_ACTION: Record<MenuCommand, WindowAction> = {
  "new-tab": "newTab",
  "close-tab": "closeTab",
  "reopen-tab": "reopenTab",
  "next-tab": "nextTab",
  "prev-tab": "prevTab",
  palette: "palette",
  "new-issue": "newIssue",
  "next-needs-you": "nextNeedsYou",
  "prev-needs-you": "prevNeedsYou",
  "toggle-changes": "toggleChanges",
  "toggle-sidebar": "toggleSidebar",
  back: "back",
  forward: "forward",
  find: "find",
  shortcuts: "shortcuts",
  "copy-link": "copyLink",
};
