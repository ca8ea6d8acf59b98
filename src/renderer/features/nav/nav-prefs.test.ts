import { memoryStorage } from "@quillmere/ui/sessions/test-sessions.ts";
import { expect, test } from "vitest";
import { navRows, readPrefs, togglePin, writePrefs } from "./nav-prefs.ts";

test.each([
  ["not json", { moreOpen: false, pinned: [] }],
  [
    '{"moreOpen":"yes","pinned":["agents","home","agents",3]}',
    { moreOpen: false, pinned: ["agents"] },
  ],
])("a rail stored as %s reads as %o", (stored, prefs) => {
  const storage = memoryStorage({ "quillmere.desktop.nav.v1:one": stored });
  expect(readPrefs(storage, "one")).toEqual(prefs);
});

test("a pinned place stands above More until it goes back, in each workspace by itself", () => {
  const storage = memoryStorage();
  const daily = navRows({ pinned: [] }).top;
  const pinned = togglePin(togglePin(readPrefs(storage, "one"), "teams"), "people");
  writePrefs(storage, "one", pinned);
  expect(navRows(readPrefs(storage, "one"))).toEqual({
    top: [...daily, "teams", "people"],
    more: ["projects", "views", "agents"],
  });
  expect(navRows(togglePin(pinned, "teams")).more[1]).toBe("teams");
  expect(togglePin(pinned, "home")).toBe(pinned);
  expect(readPrefs(storage, "two").pinned).toEqual([]);
});
