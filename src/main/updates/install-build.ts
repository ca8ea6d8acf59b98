import { spawn } from "node:child_process";
import { chmodSync, copyFileSync, renameSync } from "node:fs";
import type { Environment } from "@quillmere/computer/environment.ts";
import { complain } from "../log.ts";

/**
 * Puts a checked build in the place of this one. Called as the process ends, so nothing in here
 * waits. An AppImage replaces itself; a package is the system's to install.
 */
export function installBuild(
  file: string,
  env: Environment,
  { restart }: { restart: boolean },
): void {
  try {
    const appImage = env.APPIMAGE;
    if (!appImage) {
      startDetached("xdg-open", [file], env);
      return;
    }
    copyFileSync(file, `${appImage}.new`);
    chmodSync(`${appImage}.new`, 0o755);
    renameSync(`${appImage}.new`, appImage);
    if (restart) startDetached(appImage, [], env);
  } catch (error) {
    complain(`[update] the new build could not be installed: ${error}`);
  }
}

function startDetached(program: string, args: string[], env: Environment): void {
  spawn(program, args, { env, detached: true, stdio: "ignore" }).unref();
}
