import { sessionRefText, splitDocRefs } from "@quillmere/doc-text/doc-refs.ts";
import { issueHref, sessionHref } from "../../../links/hrefs.ts";
import type { DocRefsState } from "../references/lookups.ts";

/**
 * Inline code, links and pictures, and whatever stands in angle brackets: names there stay. Without a limit a
 * long row of open brackets takes many seconds.
 */
const PROTECTED = /(`[^`\n]*`|!?\[[^\]\n]{0,999}\]\([^)\n]*\)|<[^>\n]{1,999}>)/;
const FENCE = /^\s*(```|~~~)/;

/** The names that the reader knows, and the address of a page for whoever reads the export. */
export interface ExportLinks {
  refs: DocRefsState;
  linkTo: (path: string) => string;
}

/** Writes each name of the text as a link with its title, where the reader knows it. */
export function expandRefs(markdown: string, links: ExportLinks): string {
  let fence: string | undefined;
  const lines = markdown.split("\n").map((line) => {
    const mark = FENCE.exec(line)?.[1];
    if (!mark) return fence ? line : expandLine(line, links);
    if (!fence) fence = mark;
    else if (fence === mark) fence = undefined;
    return line;
  });
  return lines.join("\n");
}

function expandLine(line: string, links: ExportLinks): string {
  const parts = line.split(PROTECTED);
  return parts.map((part, index) => (index % 2 === 0 ? expandText(part, links) : part)).join("");
}

function expandText(text: string, { refs, linkTo }: ExportLinks): string {
  const parts = splitDocRefs(text).map((part) => {
    if (typeof part === "string") return part;
    if (part.kind === "issue") {
      const issue = refs.issues.get(part.ref);
      if (!issue) return part.ref;
      return `[${escapeLabel(`${issue.ref} ${issue.title}`)}](${linkTo(issueHref(issue))})`;
    }
    const session = refs.sessions.get(part.sessionId);
    if (!session) return sessionRefText(part.sessionId);
    return `[${escapeLabel(session.title)}](${linkTo(sessionHref(session))})`;
  });
  return parts.join("");
}

const escapeLabel = (text: string) => text.replaceAll(/[[\]\\]/g, "\\$&");
