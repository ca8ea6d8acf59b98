import { type TextOp, transformPosition } from "@quillmere/changes/text-operations.ts";
import { insertsIn } from "./undo-steps.ts";

/** What ends a line. Inside a paragraph an editor writes two blanks or a tag in front of the line break. */
export const LINE_END = /<br>| {2}|\n/;

/** What a person has typed in one go: words in a line, or the lines below that they have begun there. */
export interface Stretch {
  start: number;
  end: number;
  isBelow: boolean;
}

/** Follows an edit of the person, who goes on with the last stretch or begins another one. */
export function withTyped(stretches: readonly Stretch[], op: TextOp): Stretch[] {
  const last = stretches.at(-1);
  const inserts = insertsIn(op);
  const more = last && inserts.find(({ from }) => last.start <= from && from <= last.end);
  const { at, text } = more ?? inserts[0] ?? { at: 0, text: "" };
  const typed = stretches.map((stretch) => ({
    ...stretch,
    start: transformPosition(stretch.start, op),
    end: transformPosition(stretch.end, op, stretch === last && more !== undefined),
  }));
  if (inserts.length === 0) return typed;
  const newest = (more && typed.pop()) ?? { start: at, end: at + text.length, isBelow: false };
  const lineEnd = text.search(LINE_END);
  if (newest.isBelow || lineEnd < 0) return [...typed, newest];
  return [
    ...typed,
    { ...newest, end: at + lineEnd },
    { ...newest, start: at + lineEnd, isBelow: true },
  ];
}

/** Carries them through an edit that the person has not typed. */
export const carried = (stretches: readonly Stretch[], op: TextOp): Stretch[] =>
  stretches.map((stretch) => {
    const start = transformPosition(stretch.start, op, true);
    return { ...stretch, start, end: Math.max(start, transformPosition(stretch.end, op)) };
  });
