/**
 * The common marks in agents' messages and what stays of each, in this order. Lengths are bounded, so
 * that marks without an end cost no more than others.
 */
const MARKS: readonly (readonly [RegExp, string])[] = [
  // A fence goes, the code in it stays.
  [/^[ \t]*(?:```|~~~).*$/gm, ""],
  [/!\[([^[\]]*)\]\([^)]{0,2000}\)/g, "$1"],
  [/\[([^[\]]+)\]\([^)]{0,2000}\)/g, "$1"],
  [/^#{1,6}\s+/gm, ""],
  [/^[ \t]*> ?/gm, ""],
  [/(\*\*|__)(?=\S)([\s\S]{0,2000}?\S)\1/g, "$2"],
  // A single mark counts only outside words: snake_case keeps its underscores.
  [/(^|[^\p{L}\p{N}_])([*_])([^\s*_](?:[^*_\n]*[^\s*_])?)\2(?![\p{L}\p{N}_])/gu, "$1$3"],
  [/`([^`\n]+)`/g, "$1"],
  [/\*\*|__/g, ""],
  [/^[ \t]*[-*+]\s+/gm, ""],
  [/[ \t]+/g, " "],
  [/\n{2,}/g, "\n"],
];

/** Markdown as plain prose, for previews of one line. It cleans up, it does not parse. */
export function stripMarkdown(text: string): string {
  return MARKS.reduce((prose, [mark, kept]) => prose.replace(mark, kept), text).trim();
}

/** What marks headings, quotes and items with their check boxes at the start of a line. */
const LINE_MARKS = /^[ \t]*(?:(?:>|#{1,6}|[-*+]|\d{1,9}[.)]|\[[ xX]\])(?:[ \t]+|$))+/gm;
/** Rules, and the bars and lines of tables, are none. */
const WORD = /(?![-:=*_]+(?:[\s|]|$))[^\s|]+/g;

/** How many words a text has: whatever stands between blanks, but for Markdown's marks. */
export function wordCount(text: string): number {
  return text.replaceAll(LINE_MARKS, "").match(WORD)?.length ?? 0;
}
