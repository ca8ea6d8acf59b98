const FENCE = /^ {0,3}(```|~~~)/;
/** What it leads to may be named anywhere in the doc. */
const DEFINITION = /^ {0,3}\[[^\]\n]+\]:/m;
/** Shorter ones are joined with the next. */
const MIN_LENGTH = 4_000;

/** A long text in pieces that begin with a heading and read the same on their own. */
export function docSections(text: string): string[] {
  if (text.length < MIN_LENGTH || DEFINITION.test(text)) return [text];
  const sections: string[] = [];
  let fence: string | undefined;
  let from = 0;
  let at = 0;
  for (const line of text.split("\n")) {
    const mark = FENCE.exec(line)?.[1];
    if (mark && (!fence || fence === mark)) fence = fence ? undefined : mark;
    if (!fence && at - from >= MIN_LENGTH && /^#{1,6} /.test(line)) {
      sections.push(text.slice(from, at));
      from = at;
    }
    at += line.length + 1;
  }
  return [...sections, text.slice(from)];
}
