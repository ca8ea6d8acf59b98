/**
 * The common marks in agents' messages and what stays of each, in this order. Lengths are bounded, so
 * that marks without an end cost no more than others.
 */
const MARKS: readonly (readonly [RegExp, string])[] = [
  // A fence goes, the code in it stays.
  [/^[^\S\n]*```.*$/gm, ""],
  [/!\[([^[\]]*)\]\([^)]{0,2000}\)/g, "$1"],
  [/\[([^[\]]+)\]\([^)]{0,2000}\)/g, "$1"],
  [/^#{1,6}\s+/gm, ""],
  [/^[^\S\n]*> ?/gm, ""],
  [/(\*\*|__)(?=\S)([\s\S]{0,2000}?\S)\1/g, "$2"],
  // A single mark counts only outside words: snake_case keeps its underscores.
  [/(^|[^\p{L}\p{N}_])([*_])([^\s*_](?:[^*_\n]*[^\s*_])?)\2(?![\p{L}\p{N}_])/gu, "$1$3"],
  [/`([^`\n]+)`/g, "$1"],
  [/\*\*|__/g, ""],
  [/^[^\S\n]*[-*+]\s+/gm, ""],
  [/[ \t]+/g, " "],
  [/\n{2,}/g, "\n"],
];

/** Markdown as plain prose, for previews of one line. It cleans up, it does not parse. */
export function stripMarkdown(text: string): string {
  return MARKS.reduce((prose, [mark, kept]) => prose.replace(mark, kept), text).trim();
}

/** How many words a text has: whatever stands between blanks, marks as well. */
export function wordCount(text: string): number {
  return text.match(/\S+/g)?.length ?? 0;
}
