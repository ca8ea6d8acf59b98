import { ATTACHMENT_MARKER, parseHostedLocation } from "@quillmere/schema/attachment-marker.ts";
import type { AttachmentKind } from "./attachments.ts";

/**
 * A message stays plain text wherever it goes. Each attached file rides in it as a marker such as
 * "[Image #1: /home/sam/a.png]", numbered from 1 across all kinds.
 */
export interface AttachmentRef {
  kind: AttachmentKind;
  name: string;
  /** An absolute path, or "attachment:<sha256>/<name>" for bytes stored with the session. */
  location: string;
}

export interface ParsedAttachment extends AttachmentRef {
  n: number;
  /** Where the marker stands in the text, in UTF-16 units. */
  index: number;
  length: number;
}

const KIND_WORD = { image: "Image", pdf: "PDF", file: "File" } as const;
const WORD_KIND = new Map<string, AttachmentKind>([
  ["Image", "image"],
  ["PDF", "pdf"],
  ["File", "file"],
]);
const ONLY_PLACEHOLDERS = /^\s*(?:\[(?:Image|PDF|File) #\d+\]\s*)+$/;

/** The message as it is sent: the words, then a line for each attachment. */
export function composeMessage(text: string, attachments: readonly AttachmentRef[]): string {
  const words = text.trim();
  const markers = attachments
    .map(({ kind, location }, index) => attachmentMarker(kind, index + 1, location))
    .join("\n");
  return [words, markers].filter((part) => part !== "").join("\n\n");
}

function attachmentMarker(kind: AttachmentKind, n: number, location: string): string {
  return `[${KIND_WORD[kind]} #${n}: ${location}]`;
}

export function parseAttachments(text: string): ParsedAttachment[] {
  return [...text.matchAll(ATTACHMENT_MARKER)].map((match) => {
    const [marker, word = "", number, place = ""] = match;
    const location = place.trim();
    return {
      kind: WORD_KIND.get(word) ?? "file",
      n: Number(number),
      location,
      name: parseHostedLocation(location)?.name ?? location.split(/[\\/]/).at(-1) ?? "",
      index: match.index,
      length: marker.length,
    };
  });
}

/**
 * The words of a message, for a place that draws its attachments apart. A marker inside a sentence
 * leaves its kind and number there.
 */
export function stripAttachments(text: string): string {
  if (text.search(ATTACHMENT_MARKER) < 0) return text;
  return text
    .replaceAll(ATTACHMENT_MARKER, "[$1 #$2]")
    .split("\n")
    .filter((line) => !ONLY_PLACEHOLDERS.test(line))
    .join("\n")
    .trim();
}
