import { lcsSteps } from "@quillmere/changes/lcs.ts";
import {
  KNOWLEDGE_LINE_MAX,
  type KnowledgeAnchor,
  type KnowledgeCorrected,
  type KnowledgeLine,
} from "@quillmere/schema/events/knowledge.ts";
import { wordsOf } from "@quillmere/schema/memory-claims.ts";
import type { Correction } from "../read-models/knowledge-corrections.ts";

const HEADING = /^#{1,6}\s+/;

/** The text of one edit, in the form of its record. */
const LONGEST_EDIT = 4 * KNOWLEDGE_LINE_MAX;

export type Change = Pick<
  KnowledgeCorrected,
  "action" | "anchor" | "text" | "after" | "section" | "replaces"
>;

/** Written lines as the markdown of their doc. */
export function markdownOf(lines: readonly KnowledgeLine[]): string {
  return lines.map(blockOf).join("\n\n");
}

export const blockOf = ({ kind, text }: Pick<KnowledgeLine, "kind" | "text">) =>
  kind === "heading" ? `## ${text}` : text;

/** An editor may write the same markdown with other spaces. */
const squash = (text: string) => text.replace(/\s+/g, " ").trim();

/** A paragraph of people as it is kept in a line. */
const lineOf = (block: string) => block.replace(HEADING, "").slice(0, KNOWLEDGE_LINE_MAX);

const blocksOf = (body: string) => body.split(/\n\s*\n/).flatMap((block) => block.trim() || []);

/** Whether a new text holds everything that people wrote in the old one. */
export function keepsOwnWords(lines: readonly KnowledgeLine[], old: string, body: string): boolean {
  const known = new Set([...lines.map(blockOf), ...blocksOf(body)].map(squash));
  return blocksOf(old).every((block) => known.has(squash(block)));
}

/** A text without some of its paragraphs. All others stay as they are spelled. */
export function withoutBlocks(body: string, texts: readonly string[]): string {
  const gone = new Set(texts.map(squash));
  const parts = body.split(/(\n\s*\n)/);
  const isGone = (part = "") => part.trim() !== "" && gone.has(squash(part));
  // Each paragraph goes with the space after it.
  const kept = parts.filter((part, at) => !isGone(at % 2 === 0 ? part : parts[at - 1]));
  return kept.length === parts.length ? body : kept.join("").trimEnd();
}

/** A text and its written lines without some of these, nor the headings that then stand alone. */
export function withoutLines(
  body: string,
  lines: readonly KnowledgeLine[],
  gone: readonly KnowledgeLine[],
): { body: string; lines: KnowledgeLine[] } {
  const rest = withoutBlocks(body, gone.map(blockOf));
  const bare = bareHeadings(lines, gone, rest);
  return {
    body: withoutBlocks(rest, bare.map(blockOf)),
    lines: lines.filter((line) => !gone.includes(line) && !bare.includes(line)),
  };
}

function bareHeadings(
  lines: readonly KnowledgeLine[],
  gone: readonly KnowledgeLine[],
  body: string,
): KnowledgeLine[] {
  const blocks = blocksOf(body).map(squash);
  return lines.filter((line, at) => {
    const first = lines[at + 1];
    if (line.kind !== "heading" || !first || !gone.includes(first)) return false;
    const place = blocks.indexOf(squash(blockOf(line)));
    return place >= 0 && /^##? |^$/.test(blocks[place + 1] ?? "");
  });
}

/** What a text changes in the lines that a model wrote. */
export function changesIn(lines: readonly KnowledgeLine[], body: string): Change[] {
  const blocks = blocksOf(body);
  const steps = lcsSteps(
    lines.map((line) => squash(blockOf(line))),
    blocks.map(squash),
  );
  const changes: Change[] = [];
  let gone: KnowledgeLine[] = [];
  let come: string[] = [];
  let after: KnowledgeAnchor | undefined;
  let section: string | undefined;
  const close = () => {
    // Each after the one before it: they are put back in this order.
    let before = after;
    const change = (told: Pick<Change, "action" | "anchor" | "replaces">, text?: string) => {
      changes.push({ ...told, text: text?.slice(0, LONGEST_EDIT), after: before, section });
      if (text) before = { text: lineOf(text), citations: [] };
    };
    for (const [place, line] of gone.entries()) {
      const told = { anchor: anchorOf(line), replaces: line.correction };
      change({ action: come[place] ? "edited" : "removed", ...told }, come[place]);
    }
    for (const text of come.slice(gone.length)) change({ action: "added" }, text);
    gone = [];
    come = [];
  };
  let [line, block] = [0, 0];
  for (const step of steps) {
    const [old, fresh] = [lines[line], blocks[block]];
    if (step !== "new") line += 1;
    if (step !== "old") block += 1;
    if (step === "old" && old) gone.push(old);
    else if (step === "new" && fresh) come.push(fresh);
    else if (old) {
      close();
      after = anchorOf(old);
      if (old.kind === "heading") section = old.text;
    }
  }
  close();
  return changes;
}

/** New lines from a model with everything in them that people had changed. */
export function withCorrections(
  lines: readonly KnowledgeLine[],
  corrections: readonly Correction[],
): KnowledgeLine[] {
  const kept = [...lines];
  for (const { id, action, anchor, text = "", after, section } of corrections) {
    const place = anchor ? kept.findIndex((line) => saysLike(line, anchor)) : -1;
    const own = linesIn(text, anchor?.citations ?? [], id);
    // An edit that was taken back says what the model had said.
    if (action === "edited" && anchor && squash(text) === squash(anchor.text)) continue;
    if (place >= 0) kept.splice(place, 1, ...(action === "removed" ? [] : own));
    else if (action !== "removed") kept.splice(placeAfter(kept, after, section), 0, ...own);
  }
  return kept;
}

/**
 * The corrections, each with the place in the doc where its words stand now, from top to bottom. Those that
 * took words away come first.
 */
export function inOrderOf(
  corrections: readonly Correction[],
  lines: readonly KnowledgeLine[],
  body: string,
): Correction[] {
  const blocks = blocksOf(body).map(squash);
  const written = new Map(lines.map((line) => [squash(blockOf(line)), anchorOf(line)]));
  const placed = corrections.map((one) => ({ one, at: blocks.indexOf(squash(one.text ?? "")) }));
  return placed
    .sort((a, b) => a.at - b.at)
    .map(({ one, at }) => {
      if (at < 0) return one;
      const before = blocks[at - 1];
      if (!before) return { ...one, after: undefined, section: undefined };
      return { ...one, after: written.get(before) ?? { text: lineOf(before), citations: [] } };
    });
}

function linesIn(text: string, citations: string[], correction: string): KnowledgeLine[] {
  return text.split(/\n\s*\n/).flatMap((block) => {
    const said = block.trim();
    if (!said) return [];
    const kind = HEADING.test(said) ? "heading" : "text";
    const parts = said.replace(HEADING, "").match(new RegExp(`[^]{1,${KNOWLEDGE_LINE_MAX}}`, "gu"));
    return (parts ?? []).map((part) => ({ kind, text: part, citations, correction }) as const);
  });
}

function placeAfter(
  lines: readonly KnowledgeLine[],
  after: KnowledgeAnchor | undefined,
  section: string | undefined,
): number {
  const isLike = (line: KnowledgeLine) => after !== undefined && saysLike(line, after);
  const isRelated = ({ citations }: KnowledgeLine) =>
    citations.some((cited) => after?.citations.includes(cited));
  const before = lines.findIndex(lines.some(isLike) ? isLike : isRelated);
  if (before >= 0) return before + 1;
  const heading = lines.findIndex(({ kind, text }) => kind === "heading" && text === section);
  if (heading >= 0) return heading + 1;
  return after ? lines.length : 0;
}

/** A model words the same thing anew each time, out of the same sources. */
function saysLike(line: KnowledgeLine, { text, citations }: KnowledgeAnchor): boolean {
  if (squash(line.text) === squash(text)) return true;
  if (!line.citations.some((cited) => citations.includes(cited))) return false;
  const [own, other] = [new Set(wordsOf(line.text).split(" ")), wordsOf(text).split(" ")];
  return other.filter((word) => own.has(word)).length * 2 >= other.length;
}

function anchorOf({ text, citations }: KnowledgeLine): KnowledgeAnchor {
  return { text, citations };
}
