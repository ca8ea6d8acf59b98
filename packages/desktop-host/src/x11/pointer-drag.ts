import type { Rect } from "../host.ts";
import type { Edge } from "../windows/window-system.ts";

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
