// @vitest-environment jsdom

import { Editor } from "@tiptap/core";
import { afterEach, beforeEach, expect, test } from "vitest";
import { baseExtensions } from "../markdown/doc-schema.ts";
import { parseDoc } from "../markdown-bridge.ts";
import type { DocCaret } from "../others-carets.ts";
import { caretsKey, RichCarets } from "./rich-carets.ts";

const SOURCE = "high tide at noon";

let editor: Editor;
beforeEach(() => {
  editor = new Editor({
    element: document.body,
    extensions: [...baseExtensions, RichCarets],
    content: parseDoc(SOURCE).toJSON(),
  });
});
afterEach(() => editor.destroy());

/** Draws Lee with "tide" selected, and answers what is seen of Lee. */
function drawLee(label: string): string[] {
  const lee: DocCaret = { principalId: "lee", label, anchor: 5, head: 9 };
  editor.view.dispatch(editor.state.tr.setMeta(caretsKey, { source: SOURCE, carets: [lee] }));
  return seenOfLee();
}

const seenOfLee = () =>
  [...editor.view.dom.querySelectorAll("[data-person=lee]")].map((mark) => mark.textContent ?? "");

test("the own caret hides somebody's caret at the same place, and never what they selected", () => {
  expect(drawLee("Lee")).toEqual(["tide", "Lee"]);
  editor.view.focus();
  editor.commands.setTextSelection(1 + "high ti".length);
  expect(seenOfLee()).toEqual(["tide", "Lee"]);
  editor.commands.setTextSelection(1 + "high tide".length);
  expect(seenOfLee()).toEqual(["tide"]);
});

test("a caret that was drawn before its person's name was known gets the name", () => {
  expect(drawLee("")).toEqual(["tide", ""]);
  expect(drawLee("Lee")).toEqual(["tide", "Lee"]);
});
