import { fromDiff } from "@quillmere/doc-text/text-diffs.ts";
import { transformPosition } from "@quillmere/doc-text/text-operations.ts";
import type { Node as RichNode } from "@tiptap/pm/model";
import { positionsOf } from "../markdown/positions.ts";
import { parseDoc } from "../markdown-bridge.ts";
import type { DocCaret } from "../others-carets.ts";

/** Somebody else's caret in the rich text. */
export interface PlacedCaret {
  principalId: string;
  label: string;
  /** The selection's ends, and where in it the caret is. */
  from: number;
  to: number;
  head: number;
}

/** Where places in the Markdown stand in the rich text, as far as they have one there. */
export function placesOf(
  source: string,
  offsets: readonly number[],
  doc: RichNode,
): (number | undefined)[] {
  const onScreen = placesIn(doc, parseDoc(source, doc.type.schema));
  return positionsOf(source, offsets, doc.type.schema).map(
    (position) => position && Math.min(onScreen(position), doc.content.size),
  );
}

/** The same for carets. What can't be placed is left out. */
export function placedCarets(
  source: string,
  carets: readonly DocCaret[],
  doc: RichNode,
): PlacedCaret[] {
  const ends = carets.flatMap(({ anchor, head }) => [anchor, head]);
  const places = placesOf(source, ends, doc);
  return carets.flatMap(({ principalId, label }, index) => {
    const [anchor, head] = places.slice(2 * index, 2 * index + 2);
    if (anchor === undefined || head === undefined) return [];
    const [from, to] = [Math.min(anchor, head), Math.max(anchor, head)];
    return [{ principalId, label, from, to, head }];
  });
}

/**
 * Carries a place to the doc on screen from the one that its Markdown reads as. On screen a line may
 * have a blank more, which was just typed.
 */
function placesIn(doc: RichNode, read: RichNode): (position: number) => number {
  if (doc.content.size === read.content.size) return (position) => position;
  const [there, here] = [textStarts(read), textStarts(doc)];
  if (there.length !== here.length) return (position) => position;
  return (position) => {
    const index = there.findLastIndex((start) => start <= position);
    return position + (here[index] ?? 0) - (there[index] ?? 0);
  };
}

function textStarts(doc: RichNode): number[] {
  const starts: number[] = [];
  doc.descendants((node, position) => {
    if (node.isTextblock) starts.push(position + 1 + node.textContent.search(/\S|$/));
    return !node.isTextblock;
  });
  return starts;
}

/** Everyone else's carets, and the Markdown in which they stand so. */
export interface DrawnCarets {
  source: string;
  carets: readonly DocCaret[];
}

/** Whether carets only went along with the text around them. */
export function wentAlong(before: DrawnCarets, after: DrawnCarets): boolean {
  const op = fromDiff(before.source, after.source);
  return (
    before.carets.length === after.carets.length &&
    before.carets.every((caret, index) => {
      const now = after.carets[index];
      return (
        now?.principalId === caret.principalId &&
        now.label === caret.label &&
        now.anchor === transformPosition(caret.anchor, op) &&
        now.head === transformPosition(caret.head, op)
      );
    })
  );
}
