import type { Rect } from "../host.ts";
import type { Companion } from "./companion.ts";

export interface Displays {
  /** Without panels and docks; the first is the primary one. */
  workAreas: Rect[];
  /** Of all displays together, in the browser's units. */
  width: number;
}

export async function readDisplays(companion: Companion): Promise<Displays> {
  return companion.call<Displays>(READ);
}

const READ = `async () => {
  const displays = await chrome.system.display.getInfo();
  displays.sort((one, other) => Number(other.isPrimary) - Number(one.isPrimary));
  return {
    workAreas: displays.map(({ workArea: { left, top, width, height } }) => ({
      x: left,
      y: top,
      width,
      height,
    })),
    width: Math.max(...displays.map(({ bounds }) => bounds.left + bounds.width)),
  };
}`;
