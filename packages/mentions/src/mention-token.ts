/** A piece of a text, in UTF-16 units; `end` is the first one after it. */
export interface Span {
  start: number;
  end: number;
}

export function overlaps(span: Span, taken: readonly Span[]): boolean {
  return taken.some(({ start, end }) => span.start < end && start < span.end);
}

/**
 * The first "@name" that is free: whole, in any case, not in an e-mail address and not the beginning
 * of a longer word. A full stop may follow.
 */
export function findMentionToken(
  text: string,
  name: string,
  taken: readonly Span[],
): Span | undefined {
  const wanted = name.trim().replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");
  if (wanted === "") return undefined;
  const token = new RegExp(`(?<![\\p{L}\\p{N}._-])@${wanted}(?![\\p{L}\\p{N}_-])`, "giu");
  for (let match = token.exec(text); match; match = token.exec(text)) {
    const span = { start: match.index, end: match.index + match[0].length };
    if (!overlaps(span, taken)) return span;
    token.lastIndex = match.index + 1;
  }
  return undefined;
}
