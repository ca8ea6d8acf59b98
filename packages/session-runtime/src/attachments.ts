/** Which files a message to an agent can carry. The composer and the store both ask here. */

export type AttachmentKind = "image" | "pdf" | "file";

/** What a person picked or dropped; a `File` of the page is one. */
export interface AttachedFile {
  name: string;
  /** Size in bytes. */
  size: number;
  /** Media type, possibly empty. */
  type: string;
}

const KB = 1024;
const MB = 1024 * KB;

export const ATTACHMENT_LIMITS = {
  maxCount: 20,
  /** A larger image reaches the agent as a path that it opens itself. */
  imageInlineBytes: 3.75 * MB,
  localBytes: { image: 20 * MB, pdf: 32 * MB, file: 5 * MB },
  hostedBytes: { image: 10 * MB, pdf: 10 * MB, file: 5 * MB },
} as const;

/** The images that every harness which takes images accepts. */
export const ATTACHMENT_IMAGE_TYPES: ReadonlyMap<string, string> = new Map([
  [".png", "image/png"],
  [".jpg", "image/jpeg"],
  [".jpeg", "image/jpeg"],
  [".gif", "image/gif"],
  [".webp", "image/webp"],
]);

/** Text and code, which agents read with their own tools. */
export const ATTACHMENT_TEXT_EXTENSIONS: readonly string[] = `
  .txt .md .mdx .markdown .rst .csv .tsv .json .jsonl .ndjson .yaml .yml .toml .ini .cfg .conf
  .env.example .xml .html .htm .css .scss .less .svg .js .jsx .mjs .cjs .ts .tsx .mts .cts .py .rb
  .go .rs .java .kt .kts .swift .m .mm .c .h .cc .cpp .hpp .cs .php .pl .lua .r .scala .sql .sh
  .bash .zsh .fish .ps1 .dockerfile .tf .hcl .proto .graphql .gql .vue .svelte .astro .ex .exs .erl
  .hs .ml .clj .dart .zig .nim .log .diff .patch .lock
`
  .trim()
  .split(/\s+/);

const IMAGE_MEDIA_TYPES = new Set(ATTACHMENT_IMAGE_TYPES.values());
const TEXT_EXTENSIONS = new Set(ATTACHMENT_TEXT_EXTENSIONS);
const TEXT_MEDIA_TYPES = new Set(["application/json", "application/xml"]);
const KIND_PLURAL = { image: "Images", pdf: "PDFs", file: "Files" } as const;

/** Why a file cannot be attached, or nothing when it can. */
export function refusalFor(file: AttachedFile, backend: "local" | "hosted"): string | undefined {
  const kind = classifyAttachment(file.name, file.type);
  if (!kind) {
    return `${file.name} is not an image, a PDF or a text file, so the agent cannot read it.`;
  }
  if (file.size === 0) return `${file.name} is empty.`;
  const limit = attachmentLimit(kind, backend);
  if (file.size <= limit) return undefined;
  const where = backend === "local" ? "" : " on hosted sessions";
  const upTo = `${KIND_PLURAL[kind]} can be up to ${formatBytes(limit)}${where}.`;
  return `${file.name} is ${formatBytes(file.size)}. ${upTo}`;
}

/** The file's kind by its name or its media type; either is enough. */
export function classifyAttachment(name: string, mediaType = ""): AttachmentKind | undefined {
  const extension = extOf(name);
  const type = mediaType.toLowerCase();
  if (ATTACHMENT_IMAGE_TYPES.has(extension) || IMAGE_MEDIA_TYPES.has(type)) return "image";
  if (extension === ".pdf" || type === "application/pdf") return "pdf";
  const isText = type.startsWith("text/") || TEXT_MEDIA_TYPES.has(type);
  return TEXT_EXTENSIONS.has(extension) || isText ? "file" : undefined;
}

/** The lower-case extension with its dot; "" for a name like "README" or ".env". */
export function extOf(name: string): string {
  const base = name.toLowerCase().split(/[\\/]/).at(-1) ?? "";
  if (base === "dockerfile" || base === "makefile") return ".dockerfile";
  if (base.endsWith(".env.example")) return ".env.example";
  const dot = base.lastIndexOf(".");
  return dot > 0 ? base.slice(dot) : "";
}

/** The largest size in bytes. */
export function attachmentLimit(kind: AttachmentKind, backend: "local" | "hosted"): number {
  return ATTACHMENT_LIMITS[backend === "local" ? "localBytes" : "hostedBytes"][kind];
}

export function formatBytes(bytes: number): string {
  if (bytes < KB) return `${bytes} B`;
  if (bytes < MB) return `${Math.round(bytes / KB)} KB`;
  const megabytes = bytes / MB;
  return `${megabytes < 10 ? Math.round(megabytes * 10) / 10 : Math.round(megabytes)} MB`;
}

/** A name that can stand inside a marker and name a stored file: it ends neither, and leaves no folder. */
export function safeName(name: string): string {
  const safe = name.replaceAll(/[[\]\n\r/\\]/g, "_").trim();
  return /^\.{0,2}$/.test(safe) ? "file" : safe;
}
