import { readFile, realpath } from "node:fs/promises";
import { dirname, extname, sep } from "node:path";
import { keepAttachedFile } from "@quillmere/computer/files/attached-files.ts";
import { ATTACHMENT_IMAGE_TYPES, refusalFor } from "@quillmere/session-runtime/attachments.ts";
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

/** Keeps a file that a page hands over. Refuses, in a sentence, what no agent can read. */
export function storeLocalAttachment(input: unknown, root: string): { location: string } {
  const read = AttachedFile.safeParse(input);
  if (!read.success) throw new Error(read.error.issues[0]?.message);
  const { name, mediaType, bytes } = read.data;
  const refusal = refusalFor({ name, type: mediaType, size: bytes.length }, "local");
  if (refusal) throw new Error(refusal);

  return { location: keepAttachedFile(name, bytes, root) };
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
