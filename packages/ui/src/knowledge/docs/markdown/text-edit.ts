import { fromDiff } from "@quillmere/doc-text/text-diffs.ts";

/** A stretch of a text, and what takes its place. */
export interface TextEdit {
  from: number;
  to: number;
  text: string;
}

export function editBetween(before: string, after: string): TextEdit {
  const op = fromDiff(before, after);
  const from = typeof op[0] === "number" ? op[0] : 0;
  const deleted = op.find((part) => typeof part === "object");
  const text = op.find((part) => typeof part === "string") ?? "";
  return { from, to: from + (deleted?.d ?? 0), text };
}

export const edited = (text: string, edit: TextEdit) =>
  text.slice(0, edit.from) + edit.text + text.slice(edit.to);

/** The place of an offset in a text whose lines end in two characters, given that in the same text with one. */
export function inWindowsLines(text: string, offset: number): number {
  let place = offset;
  for (
    let end = text.indexOf("\r\n");
    end >= 0 && end < place;
    end = text.indexOf("\r\n", end + 2)
  ) {
    place += 1;
  }
  return place;
}
