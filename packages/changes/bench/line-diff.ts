import { diffLines } from "@quillmere/changes/line-diff.ts";
import { diffLines as theirDiff } from "diff";
import { chance } from "../test/chance.ts";

export const name = "line diff of a 10,000-line file";
export const goal = 0.5;

const random = chance(1);
const lines = Array.from({ length: 10_000 }, (_, index) =>
  index % 7 === 0
    ? ""
    : `  const value${index % 900} = compute(${index % 321}, "${index % 1000}");`,
);
const before = lines.join("\n");
/** One edit, a morning's work on a part of the file, and edits all over it. */
const versions = [edited(5000, 5001, 1), edited(4000, 5900, 150), edited(0, 10_000, 60)];

function edited(from: number, to: number, edits: number): string {
  const next = [...lines];
  for (let edit = 0; edit < edits; edit++) {
    const at = from + Math.floor(random() * (to - from));
    const fresh = [`  changed(${edit});`, `  added(${edit});`].slice(0, Math.floor(random() * 3));
    next.splice(at, 1, ...fresh);
  }
  return next.join("\n");
}

export function yardstick(): void {
  for (let round = 0; round < 10; round++) for (const after of versions) theirDiff(before, after);
}

export function subject(): void {
  for (let round = 0; round < 10; round++) for (const after of versions) diffLines(before, after);
}
