import { pathBaseName } from "@quillmere/schema/paths.ts";
import { sessionRepositoryName } from "@quillmere/schema/repository.ts";
import { cleanSessionTitle } from "@quillmere/schema/session-title.ts";

/** The text in at most `max` characters; a cut one ends in "…". */
export function truncate(text: string, max: number): string {
  return text.length <= max ? text : `${text.slice(0, max - 1).trimEnd()}…`;
}

/** A commit's hash as people write it. */
export const shortSha = (sha: string): string => sha.slice(0, 7);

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
