import { Fragment, type ResolvedPos, type Node as RichNode, Slice } from "@tiptap/pm/model";
import { isTableCell } from "../markdown/table-cells.ts";
import { parseDoc } from "../markdown-bridge.ts";
import { isDeep, isIndented, isIndentedLine, opensCode } from "./pasted-code.ts";

/** A heading has no line right below it: in a script that is a comment. */
const HEADING = /^ {0,3}#{1,6}[ \t]+\S.*$(?!\n[ \t]*\S)/m;
const OTHER_BLOCK = /^ {0,3}(?:(?:[-+*]|\d{1,9}[.)]|>)[ \t]+\S|`{3}|~{3}|\|.+\|[ \t]*$)/m;
/** Those that nothing else looks like: "2 * 3 * 4" and "__init__" are no emphasis. */
const IN_LINE =
  /(?<![\w*])\*\*[^\s*](?:[^*\n]*[^\s*])?\*\*(?![\w*])|`[^`\n]+`|\[[^[\]\n]+\]\([^\s()]+\)/;

/**
 * Plain text from the clipboard. Indented lines are code. What looks like Markdown is read as such, unless the
 * person pastes it as plain.
 */
export function readPastedText(text: string, $place: ResolvedPos, isPlain: boolean): Slice {
  const { schema } = $place.doc.type;
  const written = text.replaceAll(/\r\n?/g, "\n");
  if (isCode(written, isPlain)) {
    const code = schema.text(written.replace(/\n+$/, ""));
    return Slice.maxOpen(Fragment.from(schema.node("codeBlock", null, code)));
  }
  const isCodeLine = isLineOfCode(written, $place, isPlain);
  if (!isCodeLine && !isPlain && isMarkdown(written, $place)) {
    return Slice.maxOpen(withBlanks(parseDoc(written.trim(), schema), written));
  }
  const marks = isCodeLine ? schema.mark("code").addToSet($place.marks()) : $place.marks();
  const lines = written.split(/\n+/).map((line) => {
    return schema.node("paragraph", null, line ? schema.text(line, marks) : undefined);
  });
  return Slice.maxOpen(Fragment.from(lines));
}

/** Markdown loses those around the words, which stand in the middle of a line here. */
function withBlanks({ content, firstChild: words }: RichNode, written: string): Fragment {
  if (!words?.isTextblock || content.childCount > 1) return content;
  const blank = (text: string) => (/^[ \t]+$/.test(text) ? [words.type.schema.text(text)] : []);
  const before = blank(written.slice(0, written.length - written.trimStart().length));
  const after = blank(written.slice(written.trimEnd().length));
  return Fragment.from(words.copy(Fragment.from([...before, ...words.children, ...after])));
}

const hasBlocks = (text: string) => HEADING.test(text) || OTHER_BLOCK.test(text);

const isCode = (text: string, isPlain: boolean) =>
  isIndented(text) && (isPlain || !hasBlocks(text) || opensCode(text));

/** A line alone that would lose its blanks, as it does not where words stand before it. */
function isLineOfCode(text: string, $place: ResolvedPos, isPlain: boolean): boolean {
  const isAtStart = !/.$/.test($place.parent.textBetween(0, $place.parentOffset, "", "\n"));
  return (
    isAtStart && isIndentedLine(text) && (isPlain || isDeep(text) || !isMarkdown(text, $place))
  );
}

function isMarkdown(text: string, $place: ResolvedPos): boolean {
  if (!hasBlocks(text)) return IN_LINE.test(text);
  // In the middle of a line there is no place for another block.
  const isLine = $place.parent.childCount > 0 && !text.trim().includes("\n");
  return !isLine && !isTableCell($place.node(-1));
}
