import { UNSPACED } from "@quillmere/schema/relevance.ts";

/** Parts signs of scripts without spaces into words. It is not seen, and belongs to no word. */
const BREAK = "\u200B";
const SIGNS = new RegExp(UNSPACED, "gu");

/**
 * A text as a text index takes it. Some scripts put no space between words: there each sign counts as a
 * word, and a word is found as signs that follow each other.
 */
export function indexed(text: string): string {
  return text.replaceAll(SIGNS, `${BREAK}$&${BREAK}`);
}

/** The text that was indexed. */
export function asWritten(text: string): string {
  return text.replaceAll(BREAK, "");
}

/** Finds a word, or whatever begins with it, in a text index. */
export function matching(word: string, isBeginning: boolean): string {
  return `"${indexed(word).replaceAll('"', '""')}"${isBeginning ? "*" : ""}`;
}
