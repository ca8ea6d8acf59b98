import { spawn } from "node:child_process";
import { chmodSync, renameSync } from "node:fs";
import path from "node:path";
import type { Environment } from "@quillmere/computer/environment.ts";
import { complain } from "../log.ts";

/**
 * Where a new build waits. That of an AppImage lies beside it: when the app ends, it takes the old one's
 * place at once and needs no room on the disk.
 */
export function waitingBuild(profileFolder: string, { APPIMAGE }: Environment): string {
  if (!APPIMAGE) return path.join(profileFolder, "updates", "quillmere.deb");
  return path.join(path.dirname(APPIMAGE), `.${path.basename(APPIMAGE)}.new`);
}

/**
 * Puts a checked build in the place of this one. Called as the process ends, so nothing in here
 * waits. An AppImage replaces itself; a package is the system's to install.
 */
export function installBuild(
  file: string,
  env: Environment,
  { restart }: { restart: boolean },
): void {
  const appImage = env.APPIMAGE;
  if (!appImage) {
    startDetached("xdg-open", [file], env);
    return;
  }
  try {
    chmodSync(file, 0o755);
    renameSync(file, appImage);
  } catch (error) {
    complain(`[update] the new build could not be installed: ${error}`);
  }
  if (restart) startDetached(appImage, [], env);
}

function startDetached(program: string, args: string[], env: Environment): void {
  spawn(program, args, { env, detached: true, stdio: "ignore" }).unref();
}
