import { expect, test } from "vitest";
import { firstVisibility, visibilityAfterResize } from "./use-sidebar-state.ts";

/** Widths of the window in turn; "toggle" is the person's own press. */
function openAfter(steps: (number | "toggle")[]): boolean {
  let width = Number(steps[0]);
  let visibility = firstVisibility(width);
  for (const step of steps.slice(1)) {
    if (step === "toggle") visibility = { open: !visibility.open, hiddenByWidth: false };
    else {
      visibility = visibilityAfterResize(visibility, width, step) ?? visibility;
      width = step;
    }
  }
  return visibility.open;
}

test.each<[(number | "toggle")[], boolean]>([
  [[1280], true],
  [[800], false],
  [[800, 1280], true],
  [[1280, 800], false],
  [[1280, 800, 900, 1280], true],
  [[1280, "toggle", 800, 1280], false], // closed by the person, it stays closed
  [[1280, 800, "toggle"], true],
  [[1280, 800, "toggle", "toggle", 1280], false],
])("after %j the sidebar is open: %s", (steps, open) => {
  expect(openAfter(steps)).toBe(open);
});
