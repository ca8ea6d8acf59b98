/*
 * Checks the right-click menu as plain data, without a window. The table compares what is offered
 * in a given spot, and the last test clicks through the items to see what they do and which are
 * enabled.
 */
import type { RightClick } from "@quillmere/desktop-host/host.ts";
import { expect, test } from "vitest";
import { editContextMenu } from "./edit-menu.ts";

const replaced: string[] = [];
const added: string[] = [];

const FIELD: RightClick = {
  editable: true,
  selection: "",
  misspelled: null,
  suggestions: [],
  can: { cut: false, copy: false, paste: true, selectAll: true },
  replaceWord: (word) => replaced.push(word),
  addWord: (word) => added.push(word),
};
/**
 * A "-" stands for a separator, which has neither a label nor a `does`.
 */
const EDITS = ["cut", "copy", "paste", "-", "select-all"];

test.each([
  { what: "a text field", spot: {}, menu: EDITS },
  {
    what: "a misspelled word",
    spot: { misspelled: "tid", suggestions: ["tide", "tidy", "tied", "tin", "tip", "tic"] },
    menu: ["tide", "tidy", "tied", "tin", "tip", "Add to dictionary", "-", ...EDITS],
  },
  {
    what: "an unknown word where none can be added",
    spot: { misspelled: "xqz", addWord: undefined },
    menu: ["No guesses found", "-", ...EDITS],
  },
  { what: "selected text", spot: { editable: false, selection: "tide" }, menu: ["copy"] },
  { what: "a selected blank", spot: { editable: false, selection: " \n" }, menu: [] },
])("a right-click on $what offers $menu", ({ spot, menu }) => {
  const items = editContextMenu({ ...FIELD, ...spot });
  expect(items.map(({ label, does }) => label ?? does ?? "-")).toEqual(menu);
});

test("the menu mends the word, learns it, and offers only what the page can do", () => {
  const items = editContextMenu({ ...FIELD, misspelled: "tid", suggestions: ["tide"] });
  // The edit items have no `click`, so only the guess and the dictionary item act here.
  for (const item of items) item.click?.();
  expect([replaced, added]).toEqual([["tide"], ["tid"]]);
  // Items without a `does` share the key "undefined", which the check below does not look at.
  const isEnabled = Object.fromEntries(items.map(({ does, enabled }) => [does, enabled]));
  expect(isEnabled).toMatchObject({ cut: false, copy: false, paste: true, "select-all": true });
});
