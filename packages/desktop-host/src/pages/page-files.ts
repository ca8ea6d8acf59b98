import { readFile, realpath } from "node:fs/promises";
import path from "node:path";

/** A text type without its charset shows broken letters. */
const MEDIA_TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".mjs": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json; charset=utf-8",
  ".map": "application/json; charset=utf-8",
  ".txt": "text/plain; charset=utf-8",
  ".svg": "image/svg+xml; charset=utf-8",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
  ".ico": "image/x-icon",
  ".woff2": "font/woff2",
  ".woff": "font/woff",
  ".ttf": "font/ttf",
  ".wasm": "application/wasm",
};

export interface PageFile {
  mediaType: string;
  body: Buffer;
}

/** Reads a file that an address names, and only from below `folder`, links resolved. */
export async function readPageFile(
  folder: string,
  pathname: string,
): Promise<PageFile | undefined> {
  try {
    const root = await realpath(folder);
    const file = await realpath(path.join(root, decodeURIComponent(pathname)));
    if (!file.startsWith(root + path.sep)) return undefined;
    const mediaType = MEDIA_TYPES[path.extname(file).toLowerCase()] ?? "application/octet-stream";
    return { mediaType, body: await readFile(file) };
  } catch {
    return undefined;
  }
}
