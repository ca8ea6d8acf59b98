import { lcsSteps } from "./lcs.ts";
import { commonEnds, type IntralineSpan } from "./line-diff.ts";
import { isBlank, LONG_WORD, type Words, wordsOf } from "./words.ts";

/** Lines, or words, that would need a larger table are not compared. */
const CELL_BUDGET = 40_000;
const MIN_CHARS_KEPT = 0.5;
/** More separate marks than this inside one word read as noise. */
const MAX_CHAR_RUNS = 2;

export interface LineWordDiff {
  /** Spans of the removed line. */
  old: IntralineSpan[];
  /** Spans of the added line. */
  new: IntralineSpan[];
  /** Share of both lines' characters, whitespace aside, that stays: from 0 to 1. */
  similarity: number;
}

/** A stretch that both lines share, or one that differs (then one side may be empty). */
interface Stretch {
  isSame: boolean;
  old: string[];
  new: string[];
}

/** What changed inside a replaced line; nothing when the two lines are too long to compare. */
export function wordDiff(before: string, after: string): LineWordDiff | undefined {
  const stretches = alignWords(wordsOf(before), wordsOf(after));
  if (!stretches) return undefined;
  return {
    old: spansOf(stretches.map(({ isSame, old }) => ({ text: old.join(""), changed: !isSame }))),
    new: spansOf(stretches.map((one) => ({ text: one.new.join(""), changed: !one.isSame }))),
    similarity: similarityOf(stretches),
  };
}

/** How alike two lines are, without marking anything; 0 when they are too long to compare. */
export function similarity(old: Words, fresh: Words): number {
  const stretches = alignWords(old, fresh);
  return stretches ? similarityOf(stretches) : 0;
}

const alignWords = (old: Words, fresh: Words) =>
  align(old.tokens, fresh.tokens)?.flatMap(refineWord);

function align(a: readonly string[], b: readonly string[]): Stretch[] | undefined {
  const [start, end] = commonEnds(a, b);
  const oldMiddle = a.slice(start, a.length - end);
  const newMiddle = b.slice(start, b.length - end);
  if (oldMiddle.length * newMiddle.length > CELL_BUDGET) return undefined;
  const stretches: Stretch[] = [{ isSame: true, old: a.slice(0, start), new: b.slice(0, start) }];
  let i = 0;
  let j = 0;
  for (const step of lcsSteps(oldMiddle, newMiddle)) {
    const isSame = step === "both";
    let stretch = stretches.at(-1);
    if (stretch?.isSame !== isSame) {
      stretch = { isSame, old: [], new: [] };
      stretches.push(stretch);
    }
    if (step !== "new") stretch.old.push(oldMiddle[i++] ?? "");
    if (step !== "old") stretch.new.push(newMiddle[j++] ?? "");
  }
  stretches.push({ isSame: true, old: a.slice(a.length - end), new: b.slice(b.length - end) });
  return stretches;
}

/** One long word replaced by a similar one is marked only where its letters differ. */
function refineWord(stretch: Stretch): Stretch[] {
  const [oldWord = "", ...otherOld] = stretch.old;
  const [newWord = "", ...otherNew] = stretch.new;
  const isOneWord = oldWord !== "" && newWord !== "" && otherOld.length + otherNew.length === 0;
  if (stretch.isSame || !isOneWord || isBlank(oldWord) || isBlank(newWord)) return [stretch];
  const oldChars = [...oldWord];
  const newChars = [...newWord];
  if (Math.max(oldChars.length, newChars.length) < LONG_WORD) return [stretch];
  const chars = align(oldChars, newChars);
  return chars && isTelling(chars, oldChars.length + newChars.length) ? chars : [stretch];
}

function isTelling(chars: readonly Stretch[], total: number): boolean {
  const kept = chars.reduce((sum, one) => sum + (one.isSame ? one.old.length : 0), 0);
  const changed = chars.filter(({ isSame }) => !isSame);
  return (
    (2 * kept) / total >= MIN_CHARS_KEPT &&
    changed.filter(({ old }) => old.length > 0).length <= MAX_CHAR_RUNS &&
    changed.filter((one) => one.new.length > 0).length <= MAX_CHAR_RUNS
  );
}

function similarityOf(stretches: readonly Stretch[]): number {
  let kept = 0;
  let total = 0;
  for (const stretch of stretches) {
    const length = inkLength(stretch.old) + inkLength(stretch.new);
    total += length;
    if (stretch.isSame) kept += length;
  }
  return total === 0 ? 0 : kept / total;
}

/** UTF-16 units of the tokens that are not blank. */
function inkLength(tokens: readonly string[]): number {
  let length = 0;
  for (const token of tokens) if (!isBlank(token)) length += token.length;
  return length;
}

/** Two changed words with only a blank between them read as one change. */
function spansOf(spans: readonly IntralineSpan[]): IntralineSpan[] {
  const runs = merged(spans);
  return merged(
    runs.map((run, index) => {
      const isInside = index > 0 && index < runs.length - 1;
      return isInside && isBlank(run.text) ? { ...run, changed: true } : run;
    }),
  );
}

function merged(spans: readonly IntralineSpan[]): IntralineSpan[] {
  const runs: IntralineSpan[] = [];
  for (const { text, changed } of spans) {
    const last = runs.at(-1);
    if (text === "") continue;
    if (last?.changed === changed) last.text += text;
    else runs.push({ text, changed });
  }
  return runs;
}
