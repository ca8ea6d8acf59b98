// @vitest-environment jsdom
import { diffLines } from "@quillmere/changes/line-diff.ts";
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { DiffTable } from "./diff-table.tsx";

afterEach(cleanup);

const file = (lines: number) => Array.from({ length: lines }, (_, k) => `line ${k}`).join("\n");
const rows = () => document.querySelectorAll("tr").length;
const more = () => screen.queryByRole("button")?.textContent;

test("a long diff comes in pages", () => {
  const hunks = diffLines("", file(700));
  render(<DiffTable hunks={hunks} path="a.txt" mode="unified" whole="created" />);
  expect([rows(), more()]).toEqual([300, "Show 300 more lines"]);
  fireEvent.click(screen.getByRole("button"));
  expect([rows(), more()]).toEqual([600, "Show all 700 lines"]);
  fireEvent.click(screen.getByRole("button"));
  expect([rows(), more()]).toEqual([700, undefined]);
  expect(screen.getAllByText("New file")).toHaveLength(1);
  expect(screen.getByText("700 lines")).toBeDefined();
});

test("a replacement of hundreds of lines has its words marked, line by line", () => {
  const before = file(450).replaceAll("line", "const value =");
  const hunks = diffLines(before, before.replaceAll("value", "result"));
  render(<DiffTable hunks={hunks} path="a.ts" mode="split" firstPage={500} />);
  const [, second] = document.querySelectorAll("tr");
  expect(second?.textContent).toBe("1const value = 01const result = 0");
  expect(second?.querySelector("ins")?.textContent).toBe("result");
  expect(rows()).toBe(451);
});

test("an empty line holds a break: without one it is missing in what a person copies", () => {
  render(<DiffTable hunks={diffLines("", "a\n\nb")} path="a.ts" mode="unified" whole="created" />);
  const breaks = [...document.querySelectorAll("tr")].map(
    (row) => row.querySelector("br") !== null,
  );
  expect(breaks).toEqual([false, true, false]);
});

test("a side without a line stays empty, and unknown numbers are not shown", () => {
  const hunks = diffLines("a\nb", "a");
  render(<DiffTable hunks={hunks} path="a.ts" mode="split" lineNumbers={false} />);
  const cells = [...document.querySelectorAll("tr:last-child td")].map((cell) => cell.textContent);
  expect(cells).toEqual(["", "b", "", ""]);
  expect(screen.getByText("Line numbers not recorded for this edit")).toBeDefined();
});
