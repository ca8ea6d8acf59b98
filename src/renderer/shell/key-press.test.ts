import type { Platform } from "@quillmere/ui/keyboard/shortcuts.ts";
import { tabSet } from "@quillmere/ui/tabs/test-tabs.ts";
import { expect, test } from "vitest";
import { meaningOf } from "./key-press.ts";

const { tabs } = tabSet("home inbox issues");

test.each<[string, Platform, string | undefined]>([
  ["meta+Digit2", "mac", "inbox"],
  ["meta+Digit9", "mac", "issues"],
  ["meta+Digit5", "mac", undefined],
  ["alt+Digit9", "mac", undefined],
  ["meta+KeyK", "mac", "palette"],
  ["ctrl+KeyW", "linux", "closeTab"],
  ["ctrl+shift+KeyN", "linux", undefined], // the menu opens the window
  ["KeyK", "linux", undefined],
])("with three tabs, %s on %s means %s", (keys, platform, expected) => {
  const parts = keys.split("+");
  const press = {
    key: "",
    keyCode: 0,
    code: parts.at(-1) ?? "",
    altKey: parts.includes("alt"),
    ctrlKey: parts.includes("ctrl"),
    metaKey: parts.includes("meta"),
    shiftKey: parts.includes("shift"),
  };
  const meaning = meaningOf(press, platform, tabs);
  expect(meaning && ("tab" in meaning ? meaning.tab.id : meaning.action)).toBe(expected);
});
