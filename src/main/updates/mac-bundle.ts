import { execFile } from "node:child_process";
import { renameSync } from "node:fs";
import { promisify } from "node:util";
import type { Environment } from "@quillmere/computer/environment.ts";

/** The bundle that a Mac's app runs from: "/Applications/Quillmere.app". */
export function bundleAround(appFolder: string): string | undefined {
  return /^.+\.app(?=\/Contents\/)/.exec(appFolder)?.[0];
}

/** Has the system check it. */
export async function checkSignature(bundle: string, env: Environment): Promise<void> {
  const args = ["--verify", "--deep", "--strict", bundle];
  await promisify(execFile)("codesign", args, { env }).catch((cause) => {
    throw new Error("The update's code signature is wrong.", { cause });
  });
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
