/** Nobody quotes a quote, or lists in a list, as deep as this. */
const MOST_LEVELS = 30;
/** Of emphasis and links in one paragraph. The time to match them grows with the square of their number. */
const MOST_MARKS = 4_000;

const DEEP_LINE = new RegExp(
  `^[ \\t]*(?:>[ \\t]*|(?:[-+*]|\\d{1,9}[.)])[ \\t]+){${MOST_LEVELS + 1}}`,
  "m",
);
/** Underscores within a word mark nothing. */
const MARKS = /[*~[\]]|(?<![\p{L}\d])_|_(?![\p{L}\d])/gu;
const FENCED_CODE = /^[ \t]*(`{3,}|~{3,})[\s\S]*?(?:\n[ \t]*\1|(?![\s\S]))/gm;
/** A blank line, a list's item or a heading ends a paragraph. */
const PARAGRAPH_END = /\n(?=[ \t]*(?:\n|(?:[-+*]|\d{1,9}[.)]|#{1,6})[ \t]))/;

/**
 * Whether the text would hold the window up for seconds, or end in an error, if it were read as Markdown. Such
 * a text is shown as written.
 */
export function isTangled(markdown: string): boolean {
  if (markdown.length <= MOST_LEVELS) return false;
  const text = markdown.replace(FENCED_CODE, "");
  return DEEP_LINE.test(text) || text.split(PARAGRAPH_END).some(hasManyMarks);
}

const hasManyMarks = (paragraph: string) =>
  paragraph.length > MOST_MARKS && (paragraph.match(MARKS)?.length ?? 0) > MOST_MARKS;

/** What a text begins with, up to the end of its first paragraph. */
export function firstParagraph(markdown: string): string {
  const end = markdown.search(PARAGRAPH_END);
  return end < 0 ? markdown : markdown.slice(0, end);
}
