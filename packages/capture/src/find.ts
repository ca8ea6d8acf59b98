import { statSync } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { breathe } from "./breath.ts";
import type { Place } from "./harness/fact.ts";

export interface FoundFile {
  path: string;
  size: number;
  changedAt: number;
}

export interface Found {
  files: FoundFile[];
  /** Every folder below a place, to be watched for new files. */
  folders: string[];
}

/** Lists the session files below some places. What cannot be read is not there. */
export async function findFiles(places: readonly Place[]): Promise<Found> {
  const found: Found = { files: [], folders: [] };
  for (const { folder, file } of places) await look(folder, folder, file, found);
  const plain = new Set(found.files.map(({ path }) => path));
  return {
    ...found,
    files: found.files.filter(
      ({ path }) => !plain.has(path.replace(/\.zst$/, "")) || !path.endsWith(".zst"),
    ),
  };
}

async function look(top: string, folder: string, pattern: RegExp, found: Found): Promise<void> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => undefined);
  if (!entries) return;
  found.folders.push(folder);
  for (const entry of entries) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) await look(top, path, pattern, found);
    else if (pattern.test(relative(top, path))) {
      const file = fileAt(path);
      if (file) found.files.push(file);
      await breathe();
    }
  }
}

/** Thousands are looked at again and again: to ask other threads would wake them for each. */
export function fileAt(path: string): FoundFile | undefined {
  try {
    const facts = statSync(path);
    return facts.isFile() ? { path, size: facts.size, changedAt: facts.mtimeMs } : undefined;
  } catch {
    return undefined;
  }
}

/** The folder itself, or the nearest one around it that is there. */
export async function existingFolder(path: string): Promise<string> {
  const facts = await stat(path).catch(() => undefined);
  return facts?.isDirectory() || dirname(path) === path ? path : existingFolder(dirname(path));
}
