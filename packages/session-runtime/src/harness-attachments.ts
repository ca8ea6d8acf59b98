import { HARNESS_NAMES, type HarnessTable, rowOfHarness } from "@quillmere/schema/harnesses.ts";
import type { AttachmentKind } from "./attachments.ts";

/** "inline": the harness takes the content. "path": the agent opens the file with its own tools. */
type AttachmentWay = "inline" | "path" | "refused";
export type HarnessAttachmentSupport = Readonly<Record<AttachmentKind, AttachmentWay>>;

const BY_PATH: HarnessAttachmentSupport = { image: "path", pdf: "path", file: "path" };

const HARNESS_ATTACHMENTS: HarnessTable<HarnessAttachmentSupport> = {
  "claude-code": { image: "inline", pdf: "inline", file: "path" },
  quillmere: { image: "inline", pdf: "inline", file: "path" },
  codex: { image: "inline", pdf: "refused", file: "path" },
  opencode: { image: "inline", pdf: "inline", file: "path" },
  gemini: BY_PATH,
  cursor: { image: "refused", pdf: "refused", file: "path" },
};

const THINGS = { image: "images", pdf: "PDFs", file: "files" } as const;

/** How each kind reaches a harness, given its id or the stamp of a session. */
export function harnessAttachments(harness: string | undefined): HarnessAttachmentSupport {
  return rowOfHarness(HARNESS_ATTACHMENTS, idOf(harness)) ?? BY_PATH;
}

/** What the composer says when the harness cannot read a kind. The message can still be sent. */
export function cannotTake(harness: string | undefined, kind: AttachmentKind): string | undefined {
  if (harnessAttachments(harness)[kind] !== "refused") return undefined;
  const id = idOf(harness);
  const name =
    id === "quillmere" ? "Quillmere's agent" : (rowOfHarness(HARNESS_NAMES, id) ?? "This agent");
  return `${name} cannot read ${THINGS[kind]} directly. It gets the file's path only.`;
}

const idOf = (harness = "") => harness.split("@")[0] ?? "";
