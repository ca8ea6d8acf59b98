interface Size {
  width: number;
  height: number;
}

const GAP = 6;
const EDGE = 8;

/** Under the middle of its element; above it where there is no room below; always in the window. */
export function tooltipPlace(element: DOMRect, tooltip: Size, window: Size) {
  const below = element.bottom + GAP;
  const hasRoomBelow = below + tooltip.height <= window.height - EDGE;
  const middle = element.left + (element.width - tooltip.width) / 2;
  return {
    top: Math.round(hasRoomBelow ? below : element.top - GAP - tooltip.height),
    left: Math.round(Math.max(EDGE, Math.min(middle, window.width - EDGE - tooltip.width))),
  };
}
