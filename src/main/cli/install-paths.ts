import path from "node:path";
import { type Environment, homeFolder, quillmereFolder } from "@quillmere/computer/environment.ts";

/** Where the command-line tool is installed, by the app and by its own installer. */
export function installDir(env: Environment): string {
  return env.QUILLMERE_INSTALL_DIR?.trim() || path.join(quillmereFolder(env), "bin");
}

export function installedBin(env: Environment, platform: string): string {
  return path.join(installDir(env), platform === "win32" ? "quillmere.exe" : "quillmere");
}

/** A path as a person reads it, with "~" for their home folder. */
export function shownPath(file: string, env: Environment): string {
  const home = homeFolder(env);
  return file === home || file.startsWith(home + path.sep) ? `~${file.slice(home.length)}` : file;
}
