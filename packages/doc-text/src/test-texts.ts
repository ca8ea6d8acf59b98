import { someOf } from "../../changes/test/chance.ts";

export const PIECES = ["a", "b", "ab ", "\n", "é", "👍", "👎", "👩‍💻"] as const;

/** The text with one stretch replaced, cut between characters as an editor cuts. */
export function edited(random: () => number, text: string): string {
  const chars = [...text];
  const from = Math.floor(random() * (chars.length + 1));
  const gone = Math.floor(random() ** 2 * (chars.length - from + 1));
  chars.splice(from, gone, ...someOf(random, PIECES, 3));
  return chars.join("");
}
