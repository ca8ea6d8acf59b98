import { execFile } from "node:child_process";
import { mkdir, readdir, realpath } from "node:fs/promises";
import path from "node:path";
import { promisify } from "node:util";
import type { Environment } from "@quillmere/computer/environment.ts";
import { pathWithin } from "@quillmere/computer/files/path-within.ts";

/** Into a new folder. The archive holds what lies in the app's folder, without a folder around it. */
export async function unpackBuild(archive: string, folder: string, env: Environment) {
  await mkdir(folder, { recursive: true });
  // The `tar` that comes with Git for Windows takes "C:" for another computer's name, and knows one slash.
  const file = path.relative(folder, archive).replaceAll(path.sep, "/");
  const options = { cwd: folder, env, windowsHide: true };
  await promisify(execFile)("tar", ["-xpozf", file], options);
  await refuseLinksOut(folder);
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
