import type { TextOp } from "@quillmere/changes/text-operations.ts";

/** Between the signs that end one word and the same ones that begin the next. */
const TOUCHING = /(?<=[^\s*~+](\*\*|~~|\+\+))(?=\1[^\s*~+])/;

/**
 * Puts a blank between bold words that two people have written at one place: "**low****TIDE**" would show its
 * stars. `sources`: the texts that `text` was made of, for whoever has typed such stars alone.
 */
export function withEmphasisApart(text: string, sources: readonly string[]): TextOp {
  const at = text.search(TOUCHING);
  return at < 0 || sources.some((source) => TOUCHING.test(source)) ? [] : [at, " "];
}
