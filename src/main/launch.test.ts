import { expect, test } from "vitest";
import { launchMode, windowPresentation } from "./launch.ts";

const capture = { QUILLMERE_DESKTOP_CAPTURE: " /tmp/a.png " };

test.each([
  { what: "a packaged app", env: {}, argv: [], isPackaged: true, presentation: "show" },
  { what: "a working copy", env: {}, argv: [], isPackaged: false, presentation: "inactive" },
  {
    what: "a working copy in front",
    env: { QUILLMERE_DESKTOP_BACKGROUND: " 0 " },
    argv: [],
    isPackaged: false,
    presentation: "show",
  },
  {
    what: "a packaged app kept back",
    env: { QUILLMERE_DESKTOP_BACKGROUND: "1" },
    argv: [],
    isPackaged: true,
    presentation: "inactive",
  },
  {
    what: "a smoke run",
    env: { QUILLMERE_DESKTOP_BACKGROUND: "0" },
    argv: ["x", "--smoke"],
    isPackaged: true,
    presentation: "hidden",
  },
  {
    what: "a capture run",
    env: { ...capture, QUILLMERE_DESKTOP_BACKGROUND: "0" },
    argv: [],
    isPackaged: true,
    presentation: "hidden",
  },
  {
    what: "a blank capture path",
    env: { QUILLMERE_DESKTOP_CAPTURE: "  " },
    argv: [],
    isPackaged: true,
    presentation: "show",
  },
])("the windows of $what: $presentation", ({ env, argv, isPackaged, presentation }) => {
  expect(windowPresentation(launchMode(env, argv, isPackaged))).toBe(presentation);
});

test("a capture route counts in a capture run only", () => {
  const route = { QUILLMERE_DESKTOP_CAPTURE_ROUTE: "quillmere://inbox" };
  expect(launchMode(route, [], true).captureRoute).toBeNull();
  expect(launchMode({ ...route, ...capture }, [], true)).toMatchObject({
    capturePath: "/tmp/a.png",
    captureRoute: "quillmere://inbox",
  });
});
