import { type Node as RichNode, Slice } from "@tiptap/pm/model";
import type { EditorView } from "@tiptap/pm/view";
import { isTableCell } from "../markdown/table-cells.ts";

const INDENTED = /^(?: {2}| ?\t)[ \t]*\S/m;
const FENCE = /^ {0,3}(?:`{3}|~{3})/m;
/** "class Tide:" or "tide() {" with a line below that belongs to it. An item of a list may look so too. */
const OPENED = /^[^\s\d>+*-].*[({[:][ \t]*\n(?: {2}|\t)[ \t]*(?![+*-]|\d+[.)])\S/m;

/** Only in code does Markdown keep how far a line is indented. */
export const isIndented = (text: string) => text.trim().includes("\n") && INDENTED.test(text);

export const isIndentedLine = (text: string) => !text.trim().includes("\n") && INDENTED.test(text);

/** Such a line is code in Markdown, too, whatever stands in it. */
export const isDeep = (text: string) => /^(?: {4}| {0,3}\t)/m.test(text);

/** For text with comments that look like headings and lists. */
export const opensCode = (text: string) => OPENED.test(text) && !FENCE.test(text);

/** Several lines of code stay a block of their own; other words join the line that they are pasted into. */
export function withWholeCode(slice: Slice, { state }: EditorView): Slice {
  const { $from } = state.selection;
  if ($from.parent.type.spec.code || isTableCell($from.node(-1))) return slice;
  const { firstChild, lastChild } = slice.content;
  return new Slice(
    slice.content,
    isLinesOfCode(firstChild) ? 0 : slice.openStart,
    isLinesOfCode(lastChild) ? 0 : slice.openEnd,
  );
}

const isLinesOfCode = (block: RichNode | null) =>
  Boolean(block?.type.spec.code && block.textContent.includes("\n"));

/** An editor says so of its code, which then gets a block of its own: that would cut a table or a line in two. */
export function pasteCodeInLine(view: EditorView, { clipboardData }: ClipboardEvent): boolean {
  if (!clipboardData?.getData("vscode-editor-data")) return false;
  const text = clipboardData.getData("text/plain");
  const { $from } = view.state.selection;
  const isInWords = $from.parent.childCount > 0 && !text.trim().includes("\n");
  return (isInWords || isTableCell($from.node(-1))) && view.pasteText(text);
}
