import { pathBaseName } from "@quillmere/schema/paths.ts";
import { sessionRepositoryName } from "@quillmere/schema/repository.ts";
import { cleanSessionTitle } from "@quillmere/schema/session-title.ts";

/**
 * The common marks in agents' messages and what stays of each, in this order. Lengths are bounded, so
 * that marks without an end cost no more than others.
 */
const MARKS: readonly (readonly [RegExp, string])[] = [
  // A fence goes, the code in it stays.
  [/^[^\S\n]*```.*$/gm, ""],
  [/!\[([^[\]]*)\]\([^)]{0,2000}\)/g, "$1"],
  [/\[([^[\]]+)\]\([^)]{0,2000}\)/g, "$1"],
  [/^#{1,6}\s+/gm, ""],
  [/^[^\S\n]*> ?/gm, ""],
  [/(\*\*|__)(?=\S)([\s\S]{0,2000}?\S)\1/g, "$2"],
  // A single mark counts only outside words: snake_case keeps its underscores.
  [/(^|[^\p{L}\p{N}_])([*_])([^\s*_](?:[^*_\n]*[^\s*_])?)\2(?![\p{L}\p{N}_])/gu, "$1$3"],
  [/`([^`\n]+)`/g, "$1"],
  [/\*\*|__/g, ""],
  [/^[^\S\n]*[-*+]\s+/gm, ""],
  [/[ \t]+/g, " "],
  [/\n{2,}/g, "\n"],
];

/** The text in at most `max` characters; a cut one ends in "…". */
export function truncate(text: string, max: number): string {
  return text.length <= max ? text : `${text.slice(0, max - 1).trimEnd()}…`;
}

/** A count that may be partial: "64+". A partial zero says nothing. */
export function countLabel(count: number, isExact: boolean): string {
  if (isExact) return String(count);
  return count > 0 ? `${count}+` : "";
}

/** The folder's name of a working directory, on either system. */
export function repoName(workingDirectory: string | null | undefined): string | undefined {
  return workingDirectory ? pathBaseName(workingDirectory) : undefined;
}

export interface SessionDisplay {
  title: string;
  goal?: string;
  agent?: string;
  repo?: string;
}

/** What a screen shows of a session entity. An attribute that is no text counts as absent. */
export function sessionDisplay(attributes: Readonly<Record<string, unknown>>): SessionDisplay {
  const title = textOf(attributes.title);
  const goal = textOf(attributes.goal);
  return {
    title: cleanSessionTitle(title ?? "") || cleanSessionTitle(goal ?? "") || "Untitled session",
    goal,
    agent: textOf(attributes.agent),
    repo: sessionRepositoryName(attributes),
  };
}

function textOf(value: unknown): string | undefined {
  return typeof value === "string" && value !== "" ? value : undefined;
}

/** Markdown as plain prose, for previews of one line. It cleans up, it does not parse. */
export function stripMarkdown(text: string): string {
  return MARKS.reduce((prose, [mark, kept]) => prose.replace(mark, kept), text).trim();
}
