import { keptStorage } from "../live/kept-storage.ts";

const SESSION_RAIL_KEY = "quillmere.session-rail.v1";

/** Whether the person has the details open: one choice for every session. */
export function readRailOpen(): boolean {
  try {
    return keptStorage.getItem(SESSION_RAIL_KEY) !== "closed";
  } catch {
    return true;
  }
}

export function writeRailOpen(isOpen: boolean): void {
  try {
    keptStorage.setItem(SESSION_RAIL_KEY, isOpen ? "open" : "closed");
  } catch {
    // The choice holds until the page goes.
  }
}
