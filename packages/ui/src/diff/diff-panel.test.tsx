// @vitest-environment jsdom
import { accumulate } from "@quillmere/changes/file-summaries.ts";
import { change } from "@quillmere/changes/test-change.ts";
import type { FileChange } from "@quillmere/schema/file-changes.ts";
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { WhyOpener } from "../why/why-opener.tsx";
import { DiffPanel } from "./diff-panel.tsx";

let widen: (width: number) => void;

beforeEach(() => {
  // jsdom has no layout: the test says how wide the panel is.
  class Observer {
    constructor(listener: (entries: { contentRect: { width: number } }[]) => void) {
      widen = (width) => act(() => listener([{ contentRect: { width } }]));
    }
    observe() {}
    disconnect() {}
  }
  vi.stubGlobal("ResizeObserver", Observer);
});

afterEach(() => {
  cleanup();
  localStorage.clear();
  vi.unstubAllGlobals();
});

const edit = (path: string, fields: Partial<FileChange> = {}) =>
  change({ path, toolUseId: path, old: "one", new: "two", ...fields });
const files = accumulate([
  edit("src/a.ts"),
  edit("src/b.ts", { outcome: "error" }),
  edit("src/b.ts", { outcome: "pending" }),
  edit("c.ts", { kind: "deleted", fidelity: "truncated", old: undefined, new: undefined }),
]);

function showPanel(props: Partial<Parameters<typeof DiffPanel>[0]> = {}) {
  const panel = (more: typeof props = {}) => (
    <WhyOpener onOpen={onWhy}>
      <DiffPanel files={files} onClose={() => {}} unrecorded={new Set()} {...props} {...more} />
    </WhyOpener>
  );
  const { rerender } = render(panel());
  return (more: typeof props) => rerender(panel(more));
}
const onWhy = vi.fn();
const header = () => screen.getByRole("banner", { hidden: true }).textContent;

test("the arrows go around all files, and the host hears of each", () => {
  const onSelect = vi.fn();
  showPanel({ onSelect });
  expect(screen.getByText("1 of 3")).toBeDefined();
  fireEvent.click(screen.getByRole("button", { name: "Previous file" }));
  expect(screen.getByText("3 of 3")).toBeDefined();
  fireEvent.click(screen.getByRole("button", { name: "Next file" }));
  fireEvent.change(screen.getByLabelText("Changed file"), { target: { value: "src/b.ts" } });
  expect(screen.getByText("2 of 3")).toBeDefined();
  expect(onSelect.mock.calls).toEqual([["c.ts"], ["src/a.ts"], ["src/b.ts"]]);
});

test("a selection from outside wins over an earlier choice; an unknown one shows the first file", () => {
  const update = showPanel({ selected: "src/b.ts" });
  fireEvent.click(screen.getByRole("button", { name: "Next file" }));
  expect(screen.getByText("3 of 3")).toBeDefined();
  update({ selected: "src/a.ts" });
  expect(screen.getByText("1 of 3")).toBeDefined();
  update({ selected: "gone.ts" });
  expect(screen.getByText("1 of 3")).toBeDefined();
});

test("the layout is offered from 900 pixels on, and kept", () => {
  localStorage.setItem("quillmere.conversation.diffMode", "split");
  showPanel();
  const columns = () => document.querySelectorAll("col").length;
  expect(columns()).toBe(3);
  widen(899);
  expect(screen.queryByRole("radiogroup")).toBeNull();
  widen(900);
  expect(columns()).toBe(4);
  fireEvent.click(screen.getByRole("radio", { name: "Unified" }));
  expect(columns()).toBe(3);
  expect(localStorage.getItem("quillmere.conversation.diffMode")).toBe("unified");
});

test("each edit says how it stands", () => {
  const update = showPanel({ selected: "src/b.ts" });
  expect(screen.getByText("Failed, not applied")).toBeDefined();
  expect(screen.getByText("Not confirmed yet")).toBeDefined();
  expect(screen.getByText("Edit 2 of 2")).toBeDefined();
  expect(document.querySelectorAll("table")).toHaveLength(1);
  update({ selected: "src/b.ts", unrecorded: new Set(["src/b.ts"]) });
  expect(screen.getByText("No result recorded")).toBeDefined();
});

test("why asks about the line that changed; a deleted file has none, and unknown counts stay away", () => {
  const update = showPanel();
  fireEvent.click(screen.getByRole("button", { name: "Why" }));
  expect(onWhy).toHaveBeenCalledWith("src/a.ts:1", null);
  update({ selected: "c.ts" });
  expect(screen.queryByRole("button", { name: "Why" })).toBeNull();
  expect(header()).not.toMatch(/[+−]\d/);
});

test("without files the panel says so", () => {
  showPanel({ files: [] });
  expect(screen.getByRole("heading", { name: "Changes" })).toBeDefined();
  expect(screen.getByText("No file changes yet.")).toBeDefined();
});
