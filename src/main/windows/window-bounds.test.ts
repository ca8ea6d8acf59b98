import { expect, test } from "vitest";
import { restoredBounds } from "./window-bounds.ts";

const primary = { x: 0, y: 25, width: 1280, height: 775 };
const second = { x: 1280, y: 0, width: 1920, height: 1080 };
const size = { width: 1000, height: 700 };

test.each([
  { why: "on the second display", saved: { x: 2000, y: 100, ...size }, opens: { x: 2000, y: 100 } },
  {
    why: "120 by 40 pixels in view",
    saved: { x: -880, y: 760, ...size },
    opens: { x: -880, y: 760 },
  },
  { why: "119 pixels in view", saved: { x: -881, y: 100, ...size }, opens: { x: 140, y: 63 } },
  { why: "10 pixels above", saved: { x: 0, y: 15, ...size }, opens: { x: 0, y: 15 } },
  { why: "11 pixels above", saved: { x: 0, y: 14, ...size }, opens: { x: 140, y: 63 } },
  {
    why: "larger than the display, on one that is gone",
    saved: { x: 5000, y: 0, width: 3000, height: 700, maximized: true as const },
    opens: { x: 0, y: 63, width: 1280, maximized: true },
  },
])("a window that was $why", ({ saved, opens }) => {
  expect(restoredBounds(saved, [primary, second])).toEqual({ ...saved, ...opens });
});

test("without a saved place or a display the window opens as usual", () => {
  expect(restoredBounds(undefined, [primary])).toBeUndefined();
  expect(restoredBounds({ x: 0, y: 0, ...size }, [])).toBeUndefined();
});
