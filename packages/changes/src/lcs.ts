/** What the walk over two lists does at each step. */
export type Step = "both" | "old" | "new";

/** Stands for an item that the other list lacks. */
const ALONE = -1;
/** Narrow enough that scattered edits in a long list cost next to nothing. */
const FIRST_MARGIN = 16;

interface Table {
  /** Length of the longest common subsequence found inside the band. */
  common: number;
  /** Row i keeps `stride` columns from max(0, i - below) on. */
  below: number;
  stride: number;
  /** 1 where skipping the old item makes the rest of the common subsequence shorter. */
  needsOld: Uint8Array;
}

/**
 * The walk along a longest common subsequence: it takes equal items together, and else skips the
 * one whose loss costs less, the old one when both cost the same.
 *
 * The table behind it leaves out what only one list holds, since such items change no length.
 */
export function lcsSteps(before: readonly string[], after: readonly string[]): Step[] {
  const { old, fresh } = numbered(before, after);
  const table = fillTable(old.filter(isShared), fresh.filter(isShared));
  const steps: Step[] = [];
  let j = 0;
  let row = 0;
  let column = 0;
  for (const item of old) {
    if (item === ALONE) {
      steps.push("old");
      continue;
    }
    while (j < fresh.length && fresh[j] !== item && needsOldAt(table, row, column)) {
      steps.push("new");
      if (fresh[j] !== ALONE) column += 1;
      j += 1;
    }
    const isKept = fresh[j] === item;
    steps.push(isKept ? "both" : "old");
    row += 1;
    if (isKept) {
      column += 1;
      j += 1;
    }
  }
  for (; j < fresh.length; j++) steps.push("new");
  return steps;
}

const isShared = (item: number) => item !== ALONE;

/** Equal items get equal numbers, which compare faster than texts. */
function numbered(before: readonly string[], after: readonly string[]) {
  const numbers = new Map<string, number>();
  const old = new Int32Array(before.length);
  for (let i = 0; i < before.length; i++) old[i] = numberOf(before[i] ?? "", numbers);
  const isInNew = new Uint8Array(numbers.size);
  const fresh = new Int32Array(after.length);
  for (let j = 0; j < after.length; j++) {
    const number = numbers.get(after[j] ?? "") ?? ALONE;
    fresh[j] = number;
    if (number !== ALONE) isInNew[number] = 1;
  }
  return { old: old.map((number) => (isInNew[number] === 1 ? number : ALONE)), fresh };
}

function numberOf(text: string, numbers: Map<string, number>): number {
  const known = numbers.get(text);
  if (known !== undefined) return known;
  numbers.set(text, numbers.size);
  return numbers.size - 1;
}

/**
 * Fills only a band of diagonals. A walk that skips d old items never leaves the d diagonals below
 * the main one, so the band is made wider until its own answer fits in it.
 */
function fillTable(old: Int32Array, fresh: Int32Array): Table {
  const longerBy = Math.max(0, old.length - fresh.length);
  let table = fillBand(old, fresh, longerBy + FIRST_MARGIN);
  for (let margin = FIRST_MARGIN; old.length - table.common > table.below; ) {
    // The length found is never too high, so a band for what it would skip is always enough.
    margin = Math.min(margin * 4, old.length - table.common - longerBy);
    table = fillBand(old, fresh, longerBy + margin);
  }
  return table;
}

/**
 * `lengths` holds, for each column, the longest common subsequence from there to both ends. The
 * rows are filled from the last up; outside the band it keeps older values, which are never too high.
 */
function fillBand(old: Int32Array, fresh: Int32Array, below: number): Table {
  const above = below - old.length + fresh.length;
  const stride = Math.min(below + above, fresh.length) + 1;
  const needsOld = new Uint8Array(old.length * stride);
  const lengths = new Int32Array(fresh.length + 1);
  for (let i = old.length - 1; i >= 0; i--) {
    const item = old[i];
    const first = Math.max(0, i - below);
    const last = Math.min(fresh.length - 1, i + above);
    const offset = i * stride - first;
    let right = lengths[last + 1] ?? 0;
    let diagonal = right;
    for (let j = last; j >= first; j--) {
      const down = lengths[j] ?? 0;
      if (fresh[j] === item) right = diagonal + 1;
      if (right > down) {
        lengths[j] = right;
        needsOld[offset + j] = 1;
      } else {
        right = down;
      }
      diagonal = down;
    }
  }
  return { common: lengths[0] ?? 0, below, stride, needsOld };
}

function needsOldAt({ below, stride, needsOld }: Table, row: number, column: number): boolean {
  return needsOld[row * stride + column - Math.max(0, row - below)] === 1;
}
