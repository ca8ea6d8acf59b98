import type { HostWindow, StandardAction } from "../host.ts";
import type { Platform } from "./menu-keys.ts";

interface Standard {
  label: string;
  /** Keys that run it, the one to show first. */
  keys?: string[];
  /** The browser answers the keys itself: as an editing step of the page, or in its own menu bar. */
  byBrowser?: boolean;
}

const STANDARD: Record<StandardAction, Standard> = {
  about: { label: "About" },
  quit: { label: "Quit", keys: ["CmdOrCtrl+Q"] },
  "close-window": { label: "Close Window" },
  undo: { label: "Undo", keys: ["CmdOrCtrl+Z"], byBrowser: true },
  redo: { label: "Redo", keys: ["Shift+CmdOrCtrl+Z"], byBrowser: true },
  cut: { label: "Cut", keys: ["CmdOrCtrl+X"], byBrowser: true },
  copy: { label: "Copy", keys: ["CmdOrCtrl+C"], byBrowser: true },
  paste: { label: "Paste", keys: ["CmdOrCtrl+V"], byBrowser: true },
  "paste-plain": { label: "Paste and Match Style", keys: ["Shift+CmdOrCtrl+V"], byBrowser: true },
  "select-all": { label: "Select All", keys: ["CmdOrCtrl+A"], byBrowser: true },
  "zoom-reset": { label: "Actual Size", keys: ["CmdOrCtrl+0", "CmdOrCtrl+Numpad0"] },
  "zoom-in": {
    label: "Zoom In",
    keys: ["CmdOrCtrl+=", "Shift+CmdOrCtrl+=", "CmdOrCtrl+NumpadAdd"],
  },
  "zoom-out": { label: "Zoom Out", keys: ["CmdOrCtrl+-", "CmdOrCtrl+NumpadSubtract"] },
  "full-screen": { label: "Toggle Full Screen", keys: ["F11"] },
  "developer-tools": { label: "Toggle Developer Tools", keys: ["Shift+CmdOrCtrl+I"] },
  minimize: { label: "Minimize" },
  maximize: { label: "Zoom" },
  "mac-services": { label: "Services" },
  "mac-hide": { label: "Hide", keys: ["CmdOrCtrl+H"], byBrowser: true },
  "mac-hide-others": { label: "Hide Others", keys: ["Alt+CmdOrCtrl+H"], byBrowser: true },
  "mac-show-all": { label: "Show All" },
  "mac-front": { label: "Bring All to Front" },
};

/** Keys that macOS gives them in the browser's own menu bar. */
const MAC_KEYS: Partial<Record<StandardAction, string>> = {
  "full-screen": "Ctrl+CmdOrCtrl+F",
  minimize: "CmdOrCtrl+M",
};

export function standardLabel(action: StandardAction): string {
  return STANDARD[action].label;
}

export function standardKeys(
  action: StandardAction,
  platform: Platform,
): { keys: string[]; byBrowser: boolean } {
  const macKey = platform === "darwin" && MAC_KEYS[action];
  if (macKey) return { keys: [macKey], byBrowser: true };
  const { keys = [], byBrowser = false } = STANDARD[action];
  return { keys, byBrowser };
}

/**
 * Items for another system are left out of a menu. The services of macOS stand only in the menu bar,
 * which is the browser's.
 */
export function existsOn(platform: Platform, action: StandardAction): boolean {
  if (action === "mac-services") return false;
  return platform === "darwin" || !action.startsWith("mac-");
}

/** Does nothing for actions that are not about a window. */
export function actOnWindow(window: HostWindow, action: StandardAction): void {
  const { maximized, fullScreen } = window.state;
  if (action === "close-window") window.close();
  if (action === "minimize") window.minimize();
  if (action === "maximize") window.maximize(!maximized);
  if (action === "full-screen") window.setFullScreen(!fullScreen);
  if (action === "zoom-in") window.zoom("in");
  if (action === "zoom-out") window.zoom("out");
  if (action === "zoom-reset") window.zoom("reset");
}
