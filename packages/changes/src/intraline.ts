import type { DiffHunk, DiffLine } from "./line-diff.ts";
import { type LineWordDiff, similarity, wordDiff } from "./word-diff.ts";
import { similarityLimit, type Words, wordsOf } from "./words.ts";

/** Lines that share less than this are two lines, not one that was changed. */
const MIN_SIMILARITY = 0.5;
/** With more combinations than this, the lines of a block are only compared in their order. */
const MAX_COMBINATIONS = 400;
/** Characters times characters. Only blocks of hundreds of very long lines ever reach it. */
const BLOCK_BUDGET = 250_000_000;

/** A removed line and the added line that took its place, by their indexes in a change block. */
export interface LinePair {
  removed: number;
  added: number;
  diff: LineWordDiff;
}

/** The hunks with the changed characters marked on each line that replaced another. */
export function intraline<Hunk extends Pick<DiffHunk, "lines">>(hunks: readonly Hunk[]): Hunk[] {
  return hunks.map((hunk) => ({ ...hunk, lines: markedLines(hunk.lines) }));
}

function markedLines(lines: readonly DiffLine[]): DiffLine[] {
  const marks = new Map<number, Pick<DiffLine, "spans" | "pair">>();
  const textAt = (index: number) => lines[index]?.text ?? "";
  for (const { removed, added } of changeBlocks(lines)) {
    for (const pair of pairBlock(removed.map(textAt), added.map(textAt))) {
      const from = removed[pair.removed] ?? 0;
      const to = added[pair.added] ?? 0;
      marks.set(from, { spans: pair.diff.old, pair: to });
      marks.set(to, { spans: pair.diff.new, pair: from });
    }
  }
  return lines.map((line, index) => {
    const mark = marks.get(index);
    return mark ? { ...line, ...mark } : line;
  });
}

/** The indexes of the removed and the added lines of each run without context. */
function changeBlocks(lines: readonly DiffLine[]): { removed: number[]; added: number[] }[] {
  const blocks: { removed: number[]; added: number[] }[] = [];
  for (const [index, { kind }] of lines.entries()) {
    if (kind === "context") continue;
    if (index === 0 || lines[index - 1]?.kind === "context")
      blocks.push({ removed: [], added: [] });
    const block = blocks.at(-1);
    (kind === "remove" ? block?.removed : block?.added)?.push(index);
  }
  return blocks;
}

/** Which removed line of a block became which added one. */
export function pairBlock(removed: readonly string[], added: readonly string[]): LinePair[] {
  if (removed.length * added.length <= MAX_COMBINATIONS) return pairByLikeness(removed, added);
  return removed.length === added.length ? pairInOrder(removed, added) : [];
}

function pairInOrder(removed: readonly string[], added: readonly string[]): LinePair[] {
  const combinations = removed.map((old, index) => ({ old, fresh: added[index] ?? "", index }));
  return affordable(combinations).flatMap(({ old, fresh, index }) => {
    const diff = wordDiff(old, fresh);
    return diff && diff.similarity >= MIN_SIMILARITY
      ? [{ removed: index, added: index, diff }]
      : [];
  });
}

function pairByLikeness(removed: readonly string[], added: readonly string[]): LinePair[] {
  const scores = likenesses(removed.map(wordsOf), added.map(wordsOf));
  const bestAdded = scores.map(bestOf);
  const bestRemoved = added.map((_, j) => bestOf(scores.map((row) => row[j] ?? 0)));
  const pairs = bestAdded.flatMap((j, i) => {
    const diff = bestRemoved[j] === i ? wordDiff(removed[i] ?? "", added[j] ?? "") : undefined;
    return diff ? [{ removed: i, added: j, diff }] : [];
  });
  return pairs.filter((one) => !pairs.some((other) => isCrossing(one, other)));
}

/**
 * The similarity of each removed line to each added one. It stays 0 where it is too low to count
 * or cannot reach what both lines have found already, so that most lines are never compared.
 */
function likenesses(removed: readonly Words[], added: readonly Words[]): number[][] {
  const scores = removed.map(() => added.map(() => 0));
  const topOfRemoved = removed.map(() => 0);
  const topOfAdded = added.map(() => 0);
  const candidates = removed
    .flatMap((old, i) => added.map((fresh, j) => ({ old, fresh, i, j })))
    .map((candidate) => ({ ...candidate, limit: similarityLimit(candidate.old, candidate.fresh) }))
    .filter(({ limit }) => limit >= MIN_SIMILARITY)
    .sort((one, other) => other.limit - one.limit);
  for (const { old, fresh, i, j, limit } of affordable(candidates)) {
    const row = scores[i];
    if (!row || limit < Math.min(topOfRemoved[i] ?? 0, topOfAdded[j] ?? 0)) continue;
    const score = similarity(old, fresh);
    row[j] = score;
    topOfRemoved[i] = Math.max(topOfRemoved[i] ?? 0, score);
    topOfAdded[j] = Math.max(topOfAdded[j] ?? 0, score);
  }
  return scores;
}

/** The first combinations, as many as can be compared without a pause that a person feels. */
function affordable<T extends { old: { length: number }; fresh: { length: number } }>(
  combinations: readonly T[],
): T[] {
  let spent = 0;
  return combinations.filter(({ old, fresh }) => {
    spent += old.length * fresh.length;
    return spent <= BLOCK_BUDGET;
  });
}

/** Index of the one highest score; -1 when several share it or it is too low. */
function bestOf(scores: readonly number[]): number {
  const top = Math.max(...scores);
  const index = scores.indexOf(top);
  return top >= MIN_SIMILARITY && scores.lastIndexOf(top) === index ? index : -1;
}

function isCrossing(one: LinePair, other: LinePair): boolean {
  return (one.removed - other.removed) * (one.added - other.added) < 0;
}
