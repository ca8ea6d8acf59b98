import type { Rect } from "../host.ts";
import type { Edge, ScreenPoint } from "../windows/window-system.ts";
import type { XServer } from "./x11.ts";

const LOOK_EVERY_MS = 8;
/** Less is a click of a hand that trembles. */
const LEAST_WAY = 3;

/** Where the pointer is each time it has moved from `start`, in pixels, until its button is up. */
export async function* pointerWay(server: XServer, start: ScreenPoint) {
  let last = start;
  let hasBegun = false;
  // After a click the pointer may have gone far by now, on a busy machine.
  let { isPressed } = await server.pointer();
  while (isPressed) {
    await new Promise((resolve) => setTimeout(resolve, LOOK_EVERY_MS));
    const at = await server.pointer();
    hasBegun ||= Math.hypot(at.x - start.x, at.y - start.y) >= LEAST_WAY;
    // A window is settled once no change comes any more: a pointer at rest must cause none.
    if (hasBegun && (at.x !== last.x || at.y !== last.y)) yield at;
    last = at;
    isPressed = at.isPressed;
  }
}

export interface Drag {
  edge: Edge | "whole";
  from: Rect;
  minWidth: number;
  minHeight: number;
}

/** Where a window is after the pointer has moved: the opposite edge stays in its place. */
export function draggedBounds({ edge, from, minWidth, minHeight }: Drag, dx: number, dy: number) {
  if (edge === "whole") return { ...from, x: from.x + dx, y: from.y + dy };
  const grown = {
    width: edge.includes("e") ? dx : edge.includes("w") ? -dx : 0,
    height: edge.includes("s") ? dy : edge.includes("n") ? -dy : 0,
  };
  const width = Math.max(minWidth, from.width + grown.width);
  const height = Math.max(minHeight, from.height + grown.height);
  return {
    x: edge.includes("w") ? from.x + from.width - width : from.x,
    y: edge.includes("n") ? from.y + from.height - height : from.y,
    width,
    height,
  };
}

/** A maximized window gets its own size back, with the same part of its title row under the pointer. */
export function comeOff(maximized: Rect, { width, height }: Rect, pointer: ScreenPoint): Rect {
  const part = (pointer.x - maximized.x) / maximized.width;
  return { x: Math.round(pointer.x - part * width), y: maximized.y, width, height };
}
