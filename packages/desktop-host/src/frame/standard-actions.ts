import type { HostWindow, StandardAction } from "../host.ts";
import type { Platform } from "./menu-keys.ts";

interface Standard {
  label: string;
  /** Keys that run it, the one to show first. */
  keys?: string[];
  /** The browser answers the key itself, as an editing step of the page. */
  editing?: boolean;
}

const STANDARD: Record<StandardAction, Standard> = {
  about: { label: "About" },
  quit: { label: "Quit", keys: ["CmdOrCtrl+Q"] },
  "close-window": { label: "Close Window" },
  undo: { label: "Undo", keys: ["CmdOrCtrl+Z"], editing: true },
  redo: { label: "Redo", keys: ["Shift+CmdOrCtrl+Z"], editing: true },
  cut: { label: "Cut", keys: ["CmdOrCtrl+X"], editing: true },
  copy: { label: "Copy", keys: ["CmdOrCtrl+C"], editing: true },
  paste: { label: "Paste", keys: ["CmdOrCtrl+V"], editing: true },
  "paste-plain": { label: "Paste and Match Style", keys: ["Shift+CmdOrCtrl+V"], editing: true },
  "select-all": { label: "Select All", keys: ["CmdOrCtrl+A"], editing: true },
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
  "mac-hide": { label: "Hide", keys: ["CmdOrCtrl+H"] },
  "mac-hide-others": { label: "Hide Others", keys: ["Alt+CmdOrCtrl+H"] },
  "mac-show-all": { label: "Show All" },
  "mac-front": { label: "Bring All to Front" },
};

export function standardAction(action: StandardAction): Standard {
  return STANDARD[action];
}

/** Items for another system are left out of a menu. */
export function existsOn(platform: Platform, action: StandardAction): boolean {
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
