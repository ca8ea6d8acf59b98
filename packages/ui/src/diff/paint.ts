import type { IntralineSpan } from "@quillmere/changes/line-diff.ts";
import type { Token } from "./highlight.ts";

/** A stretch of a line that is drawn in one way. */
export interface Piece extends Token {
  changed: boolean;
}

/**
 * Lays the marks of changed words over a line's colours. Inside a mark the colours give way. Spans
 * of another text than that of the tokens mark nothing.
 */
export function paint(tokens: readonly Token[], spans: readonly IntralineSpan[] = []): Piece[] {
  const marks = textOf(spans) === textOf(tokens) ? spans : [];
  const pieces: Piece[] = [];
  let mark = 0;
  let left = marks[0]?.text.length ?? Number.POSITIVE_INFINITY;
  for (const { text, kind } of tokens) {
    for (let at = 0; at < text.length; ) {
      const changed = marks[mark]?.changed ?? false;
      const length = Math.min(left, text.length - at);
      add(pieces, { text: text.slice(at, at + length), kind: changed ? "plain" : kind, changed });
      at += length;
      left -= length;
      if (left === 0) {
        mark += 1;
        left = marks[mark]?.text.length ?? Number.POSITIVE_INFINITY;
      }
    }
  }
  return pieces;
}

const textOf = (parts: readonly { text: string }[]) => parts.map(({ text }) => text).join("");

function add(pieces: Piece[], piece: Piece): void {
  const last = pieces.at(-1);
  if (last?.kind === piece.kind && last.changed === piece.changed) last.text += piece.text;
  else if (piece.text !== "") pieces.push(piece);
}
