import { execFile } from "node:child_process";
import { renameSync } from "node:fs";
import { mkdir, readdir, realpath, rm } from "node:fs/promises";
import path from "node:path";
import { promisify } from "node:util";
import type { Environment } from "@quillmere/computer/environment.ts";
import { pathWithin } from "@quillmere/computer/files/path-within.ts";

const run = promisify(execFile);

/** The bundle that a Mac's app runs from: "/Applications/Quillmere.app". */
export function bundleAround(appFolder: string): string | undefined {
  return /^.+\.app(?=\/Contents\/)/.exec(appFolder)?.[0];
}

/** The archive holds what lies in the bundle, without a folder around it. The system checks its signature. */
export async function unpackBundle(archive: string, folder: string, env: Environment) {
  await rm(folder, { recursive: true, force: true });
  await mkdir(folder, { recursive: true });
  await run("tar", ["-xpozf", archive, "-C", folder], { env });
  await refuseLinksOut(folder);
  await run("codesign", ["--verify", "--deep", "--strict", folder], { env }).catch((cause) => {
    throw new Error("The update's code signature is wrong.", { cause });
  });
}

/** By itself `tar` writes nothing outside the folder, but it makes links that lead there. */
async function refuseLinksOut(folder: string): Promise<void> {
  const root = await realpath(folder);
  for (const entry of await readdir(root, { recursive: true, withFileTypes: true })) {
    if (!entry.isSymbolicLink()) continue;
    const link = path.join(entry.parentPath, entry.name);
    if (!pathWithin(root, await realpath(link))) {
      throw new Error(`The update holds a link that leads out of it: ${link}`);
    }
  }
}

/** The app runs on from a folder that moves. When the new one can't take its place, the old one is back. */
export function swapBundles(bundle: string, next: string, previous: string): void {
  renameSync(bundle, previous);
  try {
    renameSync(next, bundle);
  } catch (error) {
    renameSync(previous, bundle);
    throw error;
  }
}
