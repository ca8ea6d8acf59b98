/** Beyond this many of a kind, the further references of a doc are not collected. */
const MAX_REFS = 100;

const ISSUE = "[A-Z][A-Z0-9]{0,9}-[1-9][0-9]{0,6}";
/** An issue made on a computer carries that computer's tag: "W-4ABC-12". */
const DEVICE_ISSUE = "[A-Z]-[0-9][A-Z]{3}-[1-9][0-9]{0,6}";
const SESSION = "session:([0-9a-fA-F]{8}(?:-[0-9a-fA-F]{4}){3}-[0-9a-fA-F]{12})";
/** Whole words only: nothing inside a longer name, a path or an address. */
const REF = new RegExp(`(?<![\\w/:.-])(?:(${DEVICE_ISSUE}|${ISSUE})|${SESSION})(?![\\w-])`, "g");

const FENCE = /^(?:```|~~~)/;
const INLINE_CODE = /`[^`]*`/g;

/** A plain run of text, or something that a doc names. */
export type DocPart =
  string | { kind: "issue"; ref: string } | { kind: "session"; sessionId: string };

/** How a doc names a session. */
export function sessionRefText(sessionId: string): string {
  return `session:${sessionId.toLowerCase()}`;
}

export function splitDocRefs(text: string): DocPart[] {
  const parts: DocPart[] = [];
  let end = 0;
  for (const match of text.matchAll(REF)) {
    const [whole, ref, sessionId = ""] = match;
    if (match.index > end) parts.push(text.slice(end, match.index));
    parts.push(
      ref ? { kind: "issue", ref } : { kind: "session", sessionId: sessionId.toLowerCase() },
    );
    end = match.index + whole.length;
  }
  if (end < text.length) parts.push(text.slice(end));
  return parts;
}

/** The issues and sessions that a doc names outside code, each once, in the order of the text. */
export function docRefs(markdown: string): { issues: string[]; sessions: string[] } {
  const issues = new Set<string>();
  const sessions = new Set<string>();
  for (const part of splitDocRefs(withoutCode(markdown))) {
    if (typeof part === "string") continue;
    if (part.kind === "issue" && issues.size < MAX_REFS) issues.add(part.ref);
    if (part.kind === "session" && sessions.size < MAX_REFS) sessions.add(part.sessionId);
  }
  return { issues: [...issues], sessions: [...sessions] };
}

/** Each session whose name stands anywhere in a text, also where a word touches it. */
export function sessionIdsIn(text: string): string[] {
  const names = text.matchAll(new RegExp(SESSION, "gi"));
  return [...new Set(Array.from(names, ([, id = ""]) => id.toLowerCase()))].slice(0, MAX_REFS);
}

/** A fenced block that never closes runs to the end of the text. */
function withoutCode(markdown: string): string {
  const kept: string[] = [];
  let fence: string | undefined;
  for (const line of markdown.split("\n")) {
    const [mark] = FENCE.exec(line) ?? [];
    if (fence) {
      if (mark === fence) fence = undefined;
    } else if (mark) {
      fence = mark;
    } else {
      kept.push(line.replaceAll(INLINE_CODE, " "));
    }
  }
  return kept.join("\n");
}
