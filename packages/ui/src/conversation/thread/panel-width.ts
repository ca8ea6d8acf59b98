import { readStored, writeStored } from "../../live/use-stored-choice.ts";

/** All in px. */
const PANEL_KEY = "quillmere.conversation.panelWidth";
const PANEL_DEFAULT = 560;
export const PANEL_MIN = 360;
const THREAD_MIN = 420;
/** While nobody knows how much room there is. */
const ROOM = 1_200;
const STEP = 24;

/** The width that the person gave the changes beside a thread. */
export function readPanelWidth(): number {
  const width = Number(readStored(PANEL_KEY) ?? Number.NaN);
  return Number.isFinite(width) && width >= PANEL_MIN ? width : PANEL_DEFAULT;
}

export const writePanelWidth = (width: number): void => writeStored(PANEL_KEY, String(width));

/** The panel's greatest width in a view of this width: the thread keeps room to be read. */
export const maxPanelWidth = (viewWidth: number | undefined): number =>
  Math.max(PANEL_MIN, viewWidth === undefined ? ROOM : viewWidth - THREAD_MIN);

export const heldPanelWidth = (width: number, viewWidth: number | undefined): number =>
  Math.round(Math.min(maxPanelWidth(viewWidth), Math.max(PANEL_MIN, width)));

/** The panel lies at the right: its edge goes left to widen it. Undefined for every other key. */
export function panelWidthAfterKey(key: string, width: number): number | undefined {
  if (key === "ArrowLeft") return width + STEP;
  return key === "ArrowRight" ? width - STEP : undefined;
}
