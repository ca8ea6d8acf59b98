import { expect, test } from "vitest";
import { badgeInitials } from "./badge-initials.ts";
import { updateButtonView } from "./update-status.ts";
import { widthAfterKey } from "./width-after-key.ts";

test.each([
  ["ada.moreno@example.com", "AM"],
  ["Ada Maria Moreno", "AM"],
  ["This device", "TD"],
  ["ada", "A"],
  ["élan_vital", "ÉV"],
  ["@example.com", "?"],
  ["", "?"],
])("%s has the initials %s", (label, initials) => {
  expect(badgeInitials(label)).toBe(initials);
});

test.each([
  ["ArrowRight", false, 232, 240],
  ["ArrowRight", false, 356, 360],
  ["ArrowLeft", true, 250, 232],
  ["ArrowLeft", true, 300, 268],
  ["Home", false, 300, 232],
  ["End", false, 300, 360],
  ["Enter", false, 300, undefined],
])("%s on the sidebar's edge (shift: %s) takes %s to %s", (key, shiftKey, width, next) => {
  expect(widthAfterKey({ key, shiftKey }, width)).toBe(next);
});

test("only an update that a restart would install asks for one", () => {
  expect(updateButtonView({ status: "ready", version: "1.3.0" }, "1.2.3")).toEqual({
    label: "Restart to update",
    title: "Quillmere 1.3.0 is downloaded. You are on 1.2.3. It installs when Quillmere restarts.",
  });
  expect(updateButtonView({ status: "preparing", version: "1.3.0" }, "1.2.3")).toBeUndefined();
  expect(updateButtonView(undefined, "1.2.3")).toBeUndefined();
});
