import { spawn } from "node:child_process";
import { chmodSync, readFileSync, renameSync, writeFileSync } from "node:fs";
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

export interface InstallOptions {
  version: string;
  /** The person asked for the new build now. */
  restart: boolean;
}

/**
 * Puts a checked build in the place of this one. Called as the process ends, so nothing in here
 * waits. An AppImage replaces itself; a package is the system's to install.
 */
export function installBuild(
  file: string,
  env: Environment,
  { version, restart }: InstallOptions,
): void {
  const appImage = env.APPIMAGE;
  if (!appImage) {
    if (restart || !wasOffered(file, version)) offerPackage(file, version, env);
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

/**
 * Opens the package in the system's installer. That one asks the person, who may decline, and wants an
 * administrator's password. It tells nobody how it went and starts no app: the person does.
 */
function offerPackage(file: string, version: string, env: Environment): void {
  startDetached("xdg-open", [file], env);
  try {
    writeFileSync(offerNote(file), version);
  } catch (error) {
    complain(`[update] the next quit offers ${version} again: ${error}`);
  }
}

/** Who declined a version at one quit isn't asked at each. */
function wasOffered(file: string, version: string): boolean {
  try {
    return readFileSync(offerNote(file), "utf8") === version;
  } catch {
    return false;
  }
}

function offerNote(file: string): string {
  return `${file}.offered`;
}

function startDetached(program: string, args: string[], env: Environment): void {
  spawn(program, args, { env, detached: true, stdio: "ignore" }).unref();
}
