import type { HostWindow } from "@quillmere/desktop-host/host.ts";
import type { SavedBounds } from "../../shared/app-config.ts";
import type { ConfigFile } from "../shell/config-file.ts";

const SETTLE_MS = 500;

/** Saves where the main window stands: once after each move, and when it closes. */
export function keepPlace(window: HostWindow, file: ConfigFile): void {
  let timer: NodeJS.Timeout | undefined;
  const save = () => savePlace(window, file);
  const saveSoon = () => {
    clearTimeout(timer);
    timer = setTimeout(save, SETTLE_MS);
  };
  window.on("move", saveSoon);
  window.on("resize", saveSoon);
  window.on("close", () => {
    clearTimeout(timer);
    save();
  });
}

function savePlace(window: HostWindow, file: ConfigFile): void {
  const { destroyed, minimized, fullScreen } = window.state;
  if (destroyed || minimized || fullScreen) return;
  try {
    file.write({ ...file.current, window: placeOf(window, file.current.window) });
  } catch {
    // The next move saves again.
  }
}

/** A maximized window keeps the place that it goes back to. */
function placeOf(window: HostWindow, saved: SavedBounds | undefined): SavedBounds {
  if (!window.state.maximized) return window.bounds();
  return { ...(saved ?? window.normalBounds()), maximized: true };
}
