import type { DrawnItem } from "../frame/menu.ts";
import type { StandardAction } from "../host.ts";

/** What a helper is told, each member in a line of its own. */
export interface HelperOrders {
  tray?: ShownTray;
  /** Windows alone: a Mac's panel has a program of its own. */
  folders?: AskedFolders;
  /** macOS alone: what its own menu items do with the apps that run. `app` is our process. */
  apps?: { does: StandardAction; app: number };
  /** Windows alone: lies over the taskbar's buttons of the process `browser`. Null: nothing does. */
  overlay?: { pixels: string | null; description: string; browser: number };
}

/** Pictures are in Base64. */
export interface ShownTray {
  images: { scale: number; png: string }[];
  isTemplate: boolean;
  tooltip: string;
  title: string;
  items: DrawnItem[];
}

export interface AskedFolders {
  title?: string;
  message: string;
  /** Left out: the system's own word for it. */
  button?: string;
  several: boolean;
  /** Windows alone: the process whose window the dialog belongs to. */
  browser?: number;
}

/** What a helper tells in a line. */
export interface HelperNews {
  /** The number of the tray's item that the person chose. */
  item?: number;
  /** The answer to `folders`: empty when the person cancelled, null when no dialog can be shown. */
  folders?: string[] | null;
}
