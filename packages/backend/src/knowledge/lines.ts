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

const blockOf = ({ kind, text }: Pick<KnowledgeLine, "kind" | "text">) =>
  kind === "heading" ? `## ${text}` : text;

/** An editor may write the same markdown with other spaces. */
const squash = (text: string) => text.replace(/\s+/g, " ").trim();

/** What a text changes in the lines that a model wrote. */
export function changesIn(lines: readonly KnowledgeLine[], body: string): Change[] {
  const blocks = body.split(/\n\s*\n/).flatMap((block) => block.trim() || []);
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
    for (const [place, line] of gone.entries()) {
      const text = come[place]?.slice(0, LONGEST_EDIT);
      const anchor = anchorOf(line);
      const replaces = line.correction;
      changes.push({ action: text ? "edited" : "removed", anchor, text, after, section, replaces });
    }
    for (const text of come.slice(gone.length)) {
      changes.push({ action: "added", text: text.slice(0, LONGEST_EDIT), after, section });
    }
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
