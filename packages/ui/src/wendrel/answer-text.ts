import type { WendrelRef } from "@quillmere/schema/assistant.ts";
import { OBJECT_TOKEN, refKey, resolveRef } from "@quillmere/schema/object-tokens.ts";
import { shortSha } from "../format/text.ts";

/** In the Markdown of an answer, the number of a chip follows this. */
export const CHIP_HREF = "#wendrel-ref-";

/** An object in a sentence of the answer. */
export interface AnswerChip {
  ref: WendrelRef;
  label: string;
}

type Segment =
  | { type: "text"; text: string }
  | ({ type: "link" } & AnswerChip)
  /** Names nothing that the reader was shown, so it reads as its words. */
  | { type: "plain"; text: string };

export function shortLabel({ kind, id, label }: WendrelRef): string {
  if (kind === "issue") return id;
  return kind === "commit" ? shortSha(id) : label;
}

/** The answer in pieces. Only objects that its reads returned become links. */
export function segments(text: string, refs: readonly WendrelRef[]): Segment[] {
  const found: Segment[] = [];
  let end = 0;
  for (const { 0: token, 1: kind = "", 2: id = "", 3: words, index } of text.matchAll(
    OBJECT_TOKEN,
  )) {
    if (index > end) found.push({ type: "text", text: text.slice(end, index) });
    end = index + token.length;
    const ref = resolveRef(kind, id, refs);
    const label = words?.trim();
    found.push(
      ref
        ? { type: "link", ref, label: label || shortLabel(ref) }
        : { type: "plain", text: label || id.trim() },
    );
  }
  if (end < text.length) found.push({ type: "text", text: text.slice(end) });
  return found;
}

/** The cited objects, each once: most cited first, then first cited first. */
export function rankedSources(text: string, refs: readonly WendrelRef[]): WendrelRef[] {
  const tally = new Map<string, { ref: WendrelRef; times: number }>();
  for (const segment of segments(text, refs)) {
    if (segment.type !== "link") continue;
    const key = refKey(segment.ref);
    const { ref, times } = tally.get(key) ?? { ref: segment.ref, times: 0 };
    tally.set(key, { ref, times: times + 1 });
  }
  const ranked = [...tally.values()].toSorted((one, other) => other.times - one.times);
  return ranked.map(({ ref }) => ref);
}

/** What of a growing answer shows now: no half object, and no row of a table before its end. */
export function holdBack(text: string): string {
  const open = text.lastIndexOf("[[");
  const whole = open >= 0 && !text.includes("]]", open) ? text.slice(0, open) : text;
  const lastLine = whole.lastIndexOf("\n") + 1;
  return whole.slice(lastLine).trimStart().startsWith("|") ? whole.slice(0, lastLine) : whole;
}

const escapeMarkdown = (text: string): string => text.replace(/[\\[\]*_`<>|]/g, "\\$&");

/** The answer as Markdown, in which each object is a link to its place in the list of chips. */
export function answerMarkdown(
  text: string,
  refs: readonly WendrelRef[],
  isStreaming: boolean,
): { markdown: string; chips: readonly AnswerChip[] } {
  const chips: AnswerChip[] = [];
  const pieces = segments(isStreaming ? holdBack(text) : text, refs).map((segment) => {
    if (segment.type === "text") return segment.text;
    if (segment.type === "plain") return escapeMarkdown(segment.text);
    const { ref, label } = segment;
    const place = chips.push({ ref, label }) - 1;
    return `[${escapeMarkdown(label)}](${CHIP_HREF}${place})`;
  });
  return { markdown: pieces.join(""), chips };
}
