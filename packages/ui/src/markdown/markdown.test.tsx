// @vitest-environment jsdom
import type { MentionReader } from "@quillmere/mentions/layout.ts";
import { act, cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { Markdown } from "./markdown.tsx";
import { MessageMarkdown } from "./message-markdown.tsx";

afterEach(cleanup);

/** What the page shows, with each live link as "words <address>". */
function shown(text: string): string {
  const { container } = render(<Markdown text={text} />);
  for (const link of container.querySelectorAll("a"))
    link.append(` <${link.getAttribute("href")}>`);
  return container.textContent ?? "";
}

test.each([
  { text: "<b>bold</b><script>x()</script>", page: "<b>bold</b><script>x()</script>" },
  { text: "[docs](https://x.dev/a)", page: "docs <https://x.dev/a>" },
  { text: "[run](javascript:alert(1)) [f](file:///etc/passwd)", page: "run f" },
  { text: "[note](#user) [src](src/a.ts)", page: "note src" },
  { text: "[it](/issues/FER-1?event=2) [f](/home/ada/a.ts)", page: "it </issues/FER-1?event=2> f" },
  { text: "[x](//x.dev/issues) [y](/issues/a/b/c)", page: "x y" },
  { text: "![plan](https://x.dev/a.png)", page: "plan <https://x.dev/a.png>" },
  { text: "![](https://x.dev/a.png)", page: "https://x.dev/a.png <https://x.dev/a.png>" },
  { text: "[![build](https://x.dev/b.svg)](https://x.dev)", page: "build <https://x.dev>" },
  { text: "```\nstill being written", page: "still being written\n" },
  { text: "a **half", page: "a **half" },
  { text: "**修改:**三个文件,**「潮汐」**です", page: "修改:三个文件,「潮汐」です" },
  {
    text: "It holds[^1].\n\n[^1]: Since May.",
    page: "It holds1.\nFootnotes\n\n\nSince May. \n\n\n",
  },
])("$text reads as $page", ({ text, page }) => {
  expect(shown(text)).toBe(page);
});

test("lines end where their writer ended them, also in a point of a list", () => {
  const text = "Host: mini\nPort: 8080\n\n- A boat\n  Length: 9 m\n  - Its sail\n- **Two**\nlines";
  const { container } = render(<Markdown keepsLines text={text} />);
  const ended = Array.from(container.querySelectorAll("br"), (end) => end.previousSibling);
  expect(ended.map((line) => line?.textContent)).toEqual(["Host: mini", "A boat", "Two"]);
});

test("a tag ends a line in a table, and is shown anywhere else", () => {
  const { container } = render(
    <Markdown keepsLines text={"| a |\n|---|\n| b<br>c |\n\nUse <br>"} />,
  );
  expect(container.querySelector("td")?.innerHTML).toBe("b<br>\nc");
  expect(container.querySelector("p")?.textContent).toBe("Use <br>");
});

test("a link opens outside the app", () => {
  render(<Markdown text="[docs](https://x.dev)" />);
  const link = screen.getByRole("link");
  expect([link.getAttribute("target"), link.getAttribute("rel")]).toEqual(["_blank", "noreferrer"]);
});

test("a task's box is called by the task", () => {
  render(<Markdown text={"- [x] Write **it**\n  - [ ] Read it"} />);
  const boxes = screen.getAllByRole("checkbox").map((box) => box.getAttribute("aria-label"));
  expect(boxes).toEqual(["Write it", "Read it"]);
});

test("code is coloured by the fence's language, and keeps its text", async () => {
  const { container } = render(<Markdown text={"```ts\nconst a = 1;\n```"} />);
  await expect
    .poll(() => container.querySelector("[data-token=keyword]")?.textContent)
    .toBe("const");
  expect(container.textContent).toBe("const a = 1;\n");
});

test("code can be read without its colours when the highlighter does not load", async () => {
  vi.resetModules();
  vi.doMock("./coloured-code.tsx", () => Promise.reject(new Error("The file is gone.")));
  onTestFinished(() => {
    vi.doUnmock("./coloured-code.tsx");
    vi.resetModules();
  });
  const { Markdown: Fresh } = await import("./markdown.tsx");
  const { container } = render(<Fresh text={"```ts\nconst a = 1;\n```"} />);
  await act(() => vi.dynamicImportSettled());
  expect(container.textContent).toBe("const a = 1;\n");
});

const reader: MentionReader = { meId: "me", nameOf: (id) => (id === "ada" ? "Ada" : undefined) };
const ada = { id: "ada", kind: "human" };

/** The message with each mark in brackets and emphasis between slashes. */
function message(text: string, mentions: unknown, typed: boolean): string {
  const { container } = render(
    <MessageMarkdown text={text} mentions={mentions} reader={reader} typed={typed} />,
  );
  for (const mark of container.querySelectorAll("[data-tone]")) {
    mark.textContent = `[${mark.textContent}]`;
  }
  for (const mark of container.querySelectorAll("em, strong")) {
    mark.textContent = `/${mark.textContent}/`;
  }
  return container.textContent ?? "";
}

test.each([
  { text: "Ask @Ada now", mentions: [ada], page: "Ask [@Ada] now" },
  { text: "**Ask @Ada**", mentions: [ada], page: "/Ask [@Ada]/" },
  { text: "`@Ada` [@Ada](https://x.dev)", mentions: [ada], page: "@Ada @Ada" },
  { text: "Done", mentions: [ada], page: "DoneMentioned Ada" },
  { text: "_this_ *that*", page: "/this/ /that/" },
  { text: "Tests\n=====\n12 passed", typed: true, page: "Tests\n=====\n12 passed" },
  { text: "_this_ *that* __init__ a_b_c", typed: true, page: "_this_ /that/ __init__ a_b_c" },
  {
    text: "_ask @Ada_",
    mentions: [{ ...ada, at: 5, length: 4 }],
    typed: true,
    page: "_ask [@Ada]_",
  },
])("the message $text reads as $page", ({ text, mentions, typed = false, page }) => {
  expect(message(text, mentions, typed)).toBe(page);
});

test.each([
  { text: "Tests\n-----\n12 passed", rules: 0 },
  { text: "One\n\n---\n\nTwo\n\n* * * \n\nThree", rules: 2 },
  { text: "Look:\n  id | *name* | boats\n----+------\n  1 | Ada  |     2\n\nTwice.", rules: 0 },
  {
    text: "Who is it?\n ID   NAME\n  1   *ada*\n 12   bo_b\n\n**Tell** me.",
    rules: 0,
    printed: "Who is it?\n ID   NAME\n  1   *ada*\n 12   bo_b\n",
  },
  {
    text: "Traceback:\n  File x, in main\n    raise Bad(*all*)\nBad: 1",
    rules: 0,
    printed: "Traceback:\n  File x, in main\n    raise Bad(*all*)\nBad: 1\n",
  },
  { text: "Please:\n  mend *this*\n  and that", rules: 0 },
  { text: "One.  Two?  Three\nlines.  Four.", rules: 0 },
  { text: "| a   | b |\n|-----|---|\n| c   | d |\n\n- a  b\n  c  d", rules: 0 },
])("what a person typed keeps what a terminal printed: $text", ({ text, rules, printed }) => {
  const { container } = render(<MessageMarkdown typed text={text} mentions={[]} reader={reader} />);
  expect(container.querySelectorAll("hr")).toHaveLength(rules);
  expect(container.querySelector("pre")?.textContent).toBe(printed);
});
