// @vitest-environment jsdom
import { accumulate } from "@quillmere/changes/file-summaries.ts";
import { change } from "@quillmere/changes/test-change.ts";
import type { FileChange } from "@quillmere/schema/file-changes.ts";
import { cleanup, fireEvent, render, screen, waitFor, within } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { changeBlocks } from "./change-blocks.tsx";
import { FilesChanged } from "./files-changed.tsx";
import { readViewed } from "./viewed-marks.ts";

const scrolled = vi.fn();
beforeEach(() => {
  Element.prototype.scrollIntoView = function scrollIntoView() {
    scrolled(this.textContent);
  };
});
afterEach(() => {
  cleanup();
  localStorage.clear();
  scrolled.mockClear();
  location.hash = "";
});

const edit = (path: string, fields: Partial<FileChange> = {}) =>
  change({ path, old: "one", new: "two", ...fields });
const EDITS = [edit("z.ts"), edit("src/b.ts"), edit("src/a.ts"), edit("src/a.ts")];

function show(edits = EDITS) {
  const page = (changes: FileChange[]) => (
    <FilesChanged
      files={accumulate(changes)}
      sessionId="s"
      renderBody={({ path }, mode) => `body of ${path}, ${mode}`}
    />
  );
  const { rerender } = render(page(edits));
  return (changes: FileChange[]) => rerender(page(changes));
}

const bodies = () =>
  screen
    .queryAllByText(/^body of/, { exact: false })
    .flatMap(({ textContent }) =>
      [...(textContent?.matchAll(/body of (\S+), /g) ?? [])].map(([, path]) => path),
    );
const box = (path: string) =>
  screen.getByRole<HTMLInputElement>("checkbox", { name: `Viewed ${path}` });
const press = (name: string) => fireEvent.click(screen.getByRole("button", { name }));

test("cards stand in the order of the tree; a viewed one folds until the file is edited again", () => {
  const update = show();
  expect(bodies()).toEqual(["src/a.ts", "src/b.ts", "z.ts"]);
  fireEvent.click(box("src/a.ts"));
  expect(screen.getByText("1 of 3 viewed")).toBeTruthy();
  press("Expand all");
  expect(bodies()).toEqual(["src/b.ts", "z.ts"]);
  update([...EDITS, edit("src/a.ts")]);
  expect(box("src/a.ts").checked).toBe(false);
  expect(bodies()).toContain("src/a.ts");
  fireEvent.click(box("src/a.ts"));
  expect(readViewed("s")).toEqual(new Set(["src/a.ts\u00002", "src/a.ts\u00003"]));
  press("Expand src/a.ts");
  expect(readViewed("s")).toEqual(new Set(["src/a.ts\u00002"]));
  expect(readViewed("another")).toEqual(new Set());
});

test.each(["nonsense", "{}", '["a", 3]'])("stored marks that read %s do no harm", (stored) => {
  localStorage.setItem("quillmere.diff.viewed:s", stored);
  expect([...readViewed("s")]).toEqual(stored.startsWith("[") ? ["a"] : []);
});

test("the filter narrows the tree alone, by either form of a path", () => {
  show([...EDITS, edit("/home/ada/Notes.md")]);
  const filter = screen.getByRole("textbox", { name: "Filter changed files" });
  const tree = () => within(screen.getByRole("navigation", { name: "Changed files" }));
  fireEvent.change(filter, { target: { value: " HOME/ada " } });
  expect(tree().getAllByRole("button")).toHaveLength(1);
  fireEvent.change(filter, { target: { value: "nothing " } });
  expect(screen.getByText("No file matches “nothing ”.")).toBeTruthy();
  expect(bodies()).toHaveLength(4);
});

test("the page opens at the file that its address names, once, and the tree names another", async () => {
  location.hash = "#file=src%2Fb.ts";
  const update = show([edit("z.ts")]);
  expect(scrolled).not.toHaveBeenCalled();
  update(EDITS);
  await waitFor(() => expect(scrolled).toHaveBeenCalledTimes(1));
  expect(scrolled).toHaveBeenCalledWith(expect.stringContaining("body of src/b.ts"));
  update([...EDITS, edit("y.ts")]);
  press("Collapse all");
  const tree = within(screen.getByRole("navigation", { name: "Changed files" }));
  const row = tree.getByText("z.ts");
  fireEvent.click(row);
  await waitFor(() => expect(scrolled).toHaveBeenCalledTimes(2));
  expect(bodies()).toEqual(["z.ts"]);
  expect(location.hash).toBe("#file=z.ts");
  cleanup();
  expect(location.hash).toBe("");
});

test("the arrow keys go from file to file of the tree, which is one stop for Tab", () => {
  show();
  const tree = within(screen.getByRole("navigation", { name: "Changed files" }));
  const rows = tree.getAllByRole("button");
  expect(rows.map(({ tabIndex }) => tabIndex)).toEqual([0, -1, -1]);
  rows[0]?.focus();
  for (const key of ["ArrowDown", "ArrowDown", "ArrowDown", "ArrowUp"]) {
    fireEvent.keyDown(document.activeElement ?? document.body, { key });
  }
  expect(document.activeElement).toBe(rows[1]);
  expect(rows.map(({ tabIndex }) => tabIndex)).toEqual([-1, 0, -1]);
});

test.each([
  [0, 0, ""],
  [3, 2, "+++--"],
  [1, 1, "+++--"],
  [1, 9, "+----"],
  [1, 19, "-----"],
])("%i added and %i removed lines make %s", (added, removed, blocks) => {
  const signs = { add: "+", remove: "-", none: "" };
  expect(
    changeBlocks(added, removed)
      .map((kind) => signs[kind])
      .join(""),
  ).toBe(blocks);
});
