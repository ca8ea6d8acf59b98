import { type TextOp, transformPosition } from "@quillmere/doc-text/text-operations.ts";

/** In UTF-16 units of the doc's Markdown. */
export interface TextSelection {
  anchor: number;
  head: number;
}

export function movedBy(op: TextOp, { anchor, head }: TextSelection): TextSelection {
  return { anchor: transformPosition(anchor, op), head: transformPosition(head, op) };
}

/** Behind the last thing that an edit changed, in the text after it. */
export function caretAfter(op: TextOp): number | undefined {
  let at = 0;
  let end: number | undefined;
  for (const part of op) {
    if (typeof part === "number") {
      at += part;
      continue;
    }
    if (typeof part === "string") at += part.length;
    end = at;
  }
  return end;
}

/** The line, from 1, on which an offset falls. */
export function lineOf(text: string, position: number): number {
  return text.slice(0, Math.max(position, 0)).split("\n").length;
}
