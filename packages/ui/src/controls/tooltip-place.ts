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
  return inWindow(
    { top: hasRoomBelow ? below : element.top - GAP - tooltip.height, left: middle },
    tooltip,
    window,
  );
}

/** Beside a row of a menu, where it covers no other row; nowhere if neither side has room. */
export function placeBeside(row: DOMRect, menu: DOMRect, tooltip: Size, window: Size) {
  const right = menu.right + GAP;
  const left = menu.left - GAP - tooltip.width;
  const hasRoomRight = right + tooltip.width <= window.width - EDGE;
  if (!hasRoomRight && left < EDGE) return undefined;
  const top = row.top + (row.height - tooltip.height) / 2;
  return inWindow({ top, left: hasRoomRight ? right : left }, tooltip, window);
}

function inWindow(place: { top: number; left: number }, tooltip: Size, window: Size) {
  const within = (at: number, length: number, whole: number) =>
    Math.round(Math.max(EDGE, Math.min(at, whole - EDGE - length)));
  return {
    top: within(place.top, tooltip.height, window.height),
    left: within(place.left, tooltip.width, window.width),
  };
}
