import { createHash } from "node:crypto";
import { chmodSync, mkdirSync, writeFileSync } from "node:fs";
import { readFile, realpath } from "node:fs/promises";
import { dirname, extname, join, sep } from "node:path";
import { type Environment, quillmereFolder } from "@quillmere/computer/environment.ts";
import { renameOver } from "@quillmere/computer/files/atomic-replace.ts";
import {
  ATTACHMENT_IMAGE_TYPES,
  refusalFor,
  safeName,
} from "@quillmere/session-runtime/attachments.ts";
import { z } from "zod";

const NAMELESS = "That file has no name.";
const AttachedFile = z.object(
  {
    name: z.string(NAMELESS).min(1, NAMELESS),
    mediaType: z.string().catch(""),
    bytes: z.instanceof(Uint8Array, { error: "That file could not be read. Attach it again." }),
  },
  NAMELESS,
);

/** Files that people attach to messages on Local. They never leave this computer. */
export function localAttachmentsDir(env: Environment): string {
  return join(quillmereFolder(env), "attachments");
}

/**
 * Keeps a file under the digest of its bytes: the same file always has the same place. It runs in
 * one step, so that two windows never write one file together.
 */
export function storeLocalAttachment(input: unknown, root: string): { location: string } {
  const read = AttachedFile.safeParse(input);
  if (!read.success) throw new Error(read.error.issues[0]?.message);
  const { name, mediaType, bytes } = read.data;
  const refusal = refusalFor({ name, type: mediaType, size: bytes.length }, "local");
  if (refusal) throw new Error(refusal);

  const folder = join(root, createHash("sha256").update(bytes).digest("hex"));
  const location = join(folder, safeName(name));
  const temporary = `${location}.part`;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileSync(temporary, bytes, { mode: 0o600 });
  chmodSync(temporary, 0o600);
  renameOver(temporary, location);
  return { location };
}

/** A stored picture as a data address. Whatever else a page asks for is null. */
export async function readLocalImage(path: unknown, root: string): Promise<string | null> {
  if (typeof path !== "string") return null;
  const mediaType = ATTACHMENT_IMAGE_TYPES.get(extname(path).toLowerCase());
  if (!mediaType) return null;
  try {
    const [file, folder] = await Promise.all([realpath(path), realpath(root)]);
    if (!dirname(file).startsWith(folder + sep)) return null;
    return `data:${mediaType};base64,${await readFile(file, "base64")}`;
  } catch {
    return null;
  }
}
