import type { TextOp } from "@quillmere/changes/text-operations.ts";
import { insertsIn } from "./undo-steps.ts";

/** Behind the signs that end a bold word or the like: the same ones, and the letter that they begin with. */
const TOUCHING = /(?<=[^\s*~+](\*\*?|~~|\+\+))\1[^\s*~+]/y;

/**
 * Puts a blank between bold words that two people have written at one place: "**low****TIDE**" would show its
 * stars. `come` has brought the words of one into `text`. Whoever was first finds both in the text that has
 * landed, and leaves it to the other one.
 */
export function withEmphasisApart(text: string, come: TextOp, landed: string): TextOp {
  const seams = insertsIn(come).flatMap(({ at, text: words }) => [at, at + words.length]);
  for (const seam of seams) {
    TOUCHING.lastIndex = seam;
    const [begun, signs] = TOUCHING.exec(text) ?? [];
    if (begun && !landed.includes(`${signs}${begun}`)) return [seam, " "];
  }
  return [];
}
