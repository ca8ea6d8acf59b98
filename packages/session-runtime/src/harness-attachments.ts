import type { AttachmentKind } from "./attachments.ts";

/** "inline": the harness takes the content. "path": the agent opens the file with its own tools. */
type AttachmentWay = "inline" | "path" | "refused";
export type HarnessAttachmentSupport = Readonly<Record<AttachmentKind, AttachmentWay>>;

const BY_PATH: HarnessAttachmentSupport = { image: "path", pdf: "path", file: "path" };

const HARNESS_ATTACHMENTS: ReadonlyMap<string, HarnessAttachmentSupport> = new Map([
  ["claude-code", { image: "inline", pdf: "inline", file: "path" }],
  ["quillmere", { image: "inline", pdf: "inline", file: "path" }],
  ["codex", { image: "inline", pdf: "refused", file: "path" }],
  ["opencode", { image: "inline", pdf: "inline", file: "path" }],
  ["gemini", BY_PATH],
  ["cursor", { image: "refused", pdf: "refused", file: "path" }],
]);

const HARNESS_NAMES = new Map([
  ["claude-code", "Claude Code"],
  ["quillmere", "Quillmere's agent"],
  ["codex", "Codex"],
  ["opencode", "OpenCode"],
  ["gemini", "Gemini CLI"],
  ["cursor", "Cursor"],
]);

const THINGS = { image: "images", pdf: "PDFs", file: "files" } as const;

/** How each kind reaches a harness, given its id or the stamp of a session. */
export function harnessAttachments(harness: string | undefined): HarnessAttachmentSupport {
  return HARNESS_ATTACHMENTS.get(idOf(harness)) ?? BY_PATH;
}

/** What the composer says when the harness cannot read a kind. The message can still be sent. */
export function cannotTake(harness: string | undefined, kind: AttachmentKind): string | undefined {
  if (harnessAttachments(harness)[kind] !== "refused") return undefined;
  const name = HARNESS_NAMES.get(idOf(harness)) ?? "This agent";
  return `${name} cannot read ${THINGS[kind]} directly. It gets the file's path only.`;
}

const idOf = (harness = "") => harness.split("@")[0] ?? "";
