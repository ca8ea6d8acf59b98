// @vitest-environment jsdom
import { change } from "@quillmere/changes/test-change.ts";
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { SessionRootContext } from "../session/context.tsx";
import { FileDiff } from "./file-diff.tsx";
import {
  FullDiffAddressContext,
  FullDiffLink,
  FullDiffOpener,
  fileFromHash,
} from "./full-diff.tsx";

afterEach(cleanup);

const edit = change({ old: "let a = 1;", new: "let a = 2;" });

/** What a reader sees, with single blanks. */
const textOf = (container: HTMLElement) => container.textContent?.replace(/\s+/g, " ").trim();

test("an edit is a line that opens its diff", () => {
  const { container } = render(<FileDiff change={edit} />);
  const line = screen.getByRole("button", { expanded: false });
  expect(textOf(container)).toBe("Edited a.ts+1 −1");
  fireEvent.click(line);
  expect(screen.getByRole("button", { expanded: true })).toBe(line);
  expect(textOf(container)).toContain("Line numbers not recorded for this edit");
  expect(container.querySelector("del")?.textContent).toBe("1");
  expect(container.querySelector("ins")?.textContent).toBe("2");
});

test("a failed edit is never drawn as changed", () => {
  const tool = { status: "error", resultContent: "String not found" } as const;
  const { container } = render(<FileDiff change={edit} tool={tool} defaultOpen />);
  expect(textOf(container)).toBe("Edited a.tsfailedEdit failed, not applied.String not found");
});

test.each([
  ["pending", "Proposed, not yet confirmed: the tool hasn't returned a result."],
  ["unrecorded", "No result was recorded for this edit. Check the file to see whether it landed."],
] as const)("a %s edit shows its diff and says how it stands", (status, note) => {
  const { container } = render(<FileDiff change={edit} tool={{ status }} defaultOpen />);
  expect(textOf(container)).toContain(note);
  expect(container.querySelector("table")).not.toBeNull();
});

test("a cut edit opens to nothing; its mark says why, aloud too", () => {
  const { container } = render(<FileDiff change={change({ fidelity: "truncated" })} defaultOpen />);
  expect(container.querySelector("p, table")).toBeNull();
  const mark = screen.getByRole("button", { name: "About this change" });
  const note = document.getElementById(mark.getAttribute("aria-describedby") ?? "");
  expect(note?.textContent).toMatch("Truncated at capture");
});

test("a deletion without text says that there is nothing to diff", () => {
  const { container } = render(<FileDiff change={change({ kind: "deleted" })} defaultOpen />);
  expect(textOf(container)).toBe(
    "Deleted a.tsThe file was deleted, so there are no lines to diff.",
  );
});

test("one of several edits of a file is open and numbered", () => {
  const section = { index: 1, total: 3 };
  const { container } = render(<FileDiff change={edit} section={section} />);
  expect(textOf(container)).toMatch(/^Edit 2 of 3 ?\+1 −1/);
  expect(screen.queryByRole("button")).toBeNull();
});

test("the payload of a call is offered where the host wants it, long values cut", () => {
  const tool = { status: "ok", input: { new_string: "x".repeat(700), all: [1] } } as const;
  const { rerender } = render(<FileDiff change={edit} tool={tool} defaultOpen />);
  expect(screen.queryByText("Show raw payload")).toBeNull();
  rerender(<FileDiff change={edit} tool={tool} defaultOpen showRawPayload />);
  fireEvent.click(screen.getByText("Show raw payload"));
  expect(screen.getByText(`${"x".repeat(599)}…`)).toBeDefined();
  expect(screen.getByText("[ 1 ]")).toBeDefined();
});

test("a path outside the session's folder is short, with the whole path in the tooltip", () => {
  render(
    <SessionRootContext value="/Users/sam/harbor">
      <FileDiff change={{ ...edit, path: "/Users/sam/notes/a.ts" }} />
    </SessionRootContext>,
  );
  expect(screen.getByText("Edited ~/notes/a.ts").title).toBe("Edited /Users/sam/notes/a.ts");
});

test("the full view opens in place, else in a new tab, else is not offered", () => {
  const onOpen = vi.fn();
  const addressOf = (path?: string) => `/full#file=${path}`;
  const { rerender } = render(<FullDiffLink path="a.ts" />);
  expect(screen.queryByText("Full view")).toBeNull();
  rerender(
    <FullDiffAddressContext value={addressOf}>
      <FullDiffLink path="a.ts" />
    </FullDiffAddressContext>,
  );
  expect(screen.getByRole("link").getAttribute("href")).toBe("/full#file=a.ts");
  rerender(
    <FullDiffAddressContext value={addressOf}>
      <FullDiffOpener onOpen={onOpen}>
        <FullDiffLink path="a.ts" />
      </FullDiffOpener>
    </FullDiffAddressContext>,
  );
  fireEvent.click(screen.getByTitle("Open a.ts in the changes panel"));
  expect(onOpen).toHaveBeenCalledWith("a.ts");
});

test.each([
  ["#file=src%2Fa.ts", "src/a.ts"],
  ["#file=%E0%A4%A", undefined],
  ["#log/1", undefined],
  ["", undefined],
])("the address fragment %s names %s", (hash, path) => {
  expect(fileFromHash(hash)).toBe(path);
});
