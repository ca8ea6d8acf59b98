import type { BriefLine, IssueBrief } from "@quillmere/schema/procedures/briefs.ts";
import { visibleText } from "@quillmere/schema/visible-text.ts";
import { emptyReason, provenanceOf, readFrom } from "./about.ts";
import { BRIEF_SECTIONS } from "./brief.ts";

/** What a person did to a brief before sending it. */
export interface BriefEdit {
  /** Keys of the lines left out this time. */
  dropped?: ReadonlySet<string>;
  note?: string;
}

export interface BriefDraft {
  /** What the agent gets. */
  prompt: string;
  /** What the person weighs, which never reaches the agent. */
  about: {
    /** Why the brief is the issue alone. */
    empty?: string;
    sources: { key: string; text: string; from: string }[];
    /** `by`: who struck the line; none for those dropped now. */
    leftOut: { key: string; text: string; by?: string }[];
    readFrom?: string;
  };
}

export function draftBrief(brief: IssueBrief, edit: BriefEdit = {}): BriefDraft {
  const isDropped = ({ key }: BriefLine) => edit.dropped?.has(key) ?? false;
  const kept = brief.lines.filter((line) => !isDropped(line));
  return {
    prompt: promptOf(brief, kept, edit.note),
    about: {
      empty: kept.length === 0 ? emptyReason(brief) : undefined,
      sources: kept.map((line) => ({ key: line.key, text: line.text, from: provenanceOf(line) })),
      leftOut: [
        ...brief.struck.map(({ key, text, strike }) => ({
          key,
          text,
          by: strike.by.name || "a teammate",
        })),
        ...brief.lines.filter(isDropped).map(({ key, text }) => ({ key, text })),
      ],
      readFrom: readFrom(brief, kept),
    },
  };
}

function promptOf({ issue }: IssueBrief, lines: readonly BriefLine[], note = ""): string {
  const { ref, title, description } = issue;
  const scope =
    description?.trim() ||
    "The issue has no description yet, so confirm the scope before large changes.";
  const sections = BRIEF_SECTIONS.flatMap(({ kind, heading }) => {
    const texts = lines.filter((line) => line.kind === kind).map(({ text }) => `- ${text}`);
    return texts.length > 0 ? ["", heading, ...texts] : [];
  });
  const own = note.trim() ? ["", "Note", note.trim()] : [];
  return visibleText([`${ref}: ${title}`, "", scope, ...sections, ...own].join("\n"));
}
