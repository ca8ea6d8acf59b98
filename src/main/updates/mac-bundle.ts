import { execFile } from "node:child_process";
import { renameSync } from "node:fs";
import { promisify } from "node:util";
import type { Environment } from "@quillmere/computer/environment.ts";

/** The bundle that a Mac's app runs from: "/Applications/Quillmere.app". */
export function bundleAround(appFolder: string): string | undefined {
  return /^.+\.app(?=\/Contents\/)/.exec(appFolder)?.[0];
}

/** Has the system check that it is whole, and signed by whoever signed the running one. */
export async function checkSignature(
  next: string,
  running: string,
  env: Environment,
): Promise<void> {
  const codesign = (...args: string[]) => promisify(execFile)("codesign", args, { env });
  try {
    const { stdout } = await codesign("-d", "-r-", running);
    // A signature without a certificate names nobody, only the hash of its own files.
    const signer = /^(?:# )?designated => (?!cdhash)(.+)$/m.exec(stdout)?.[1];
    const wanted = signer ? [`-R=${signer}`] : [];
    await codesign("--verify", "--deep", "--strict", ...wanted, next);
  } catch (cause) {
    throw new Error("The update's code signature is wrong.", { cause });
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
