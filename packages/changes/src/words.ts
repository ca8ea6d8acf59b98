/** From this many characters on, a replaced word may be marked letter by letter. */
export const LONG_WORD = 8;

const TOKEN = /[\p{L}\p{N}_]+|\s+|./gsu;

/** A line cut into words, blanks and single other characters. */
export interface Words {
  tokens: readonly string[];
  length: number;
  /** UTF-16 units of the line that are not blank, and of its long words alone. */
  ink: number;
  longInk: number;
  /** Units that each token, blanks aside, makes up in the line. */
  inkOf: ReadonlyMap<string, number>;
}

export function wordsOf(line: string): Words {
  const tokens = line.match(TOKEN) ?? [];
  const inkOf = new Map<string, number>();
  let ink = 0;
  let longInk = 0;
  for (const token of tokens) {
    if (isBlank(token)) continue;
    inkOf.set(token, (inkOf.get(token) ?? 0) + token.length);
    ink += token.length;
    if (token.length >= LONG_WORD) longInk += token.length;
  }
  return { tokens, length: line.length, ink, longInk, inkOf };
}

export const isBlank = (text: string) => text.trim() === "";

/**
 * The most that the similarity of two lines can be, whatever the order of their words: what they
 * have in common, and the letters that long words may keep when they are replaced.
 */
export function similarityLimit(a: Words, b: Words): number {
  let common = 0;
  let commonLong = 0;
  for (const [token, ink] of a.inkOf) {
    const shared = Math.min(ink, b.inkOf.get(token) ?? 0);
    common += shared;
    if (token.length >= LONG_WORD) commonLong += shared;
  }
  const letters = Math.min(a.ink - common, b.ink - common, a.longInk + b.longInk - commonLong);
  return a.ink + b.ink === 0 ? 0 : (2 * (common + letters)) / (a.ink + b.ink);
}
