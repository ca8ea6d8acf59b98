import path from "node:path";
import { type Environment, quillmereFolder } from "@quillmere/auth-client/environment.ts";

/** Where the command-line tool is installed, by the app and by its own installer. */
export function installDir(env: Environment): string {
  return env.QUILLMERE_INSTALL_DIR?.trim() || path.join(quillmereFolder(env), "bin");
}

export function installedBin(env: Environment, platform: string): string {
  return path.join(installDir(env), platform === "win32" ? "quillmere.exe" : "quillmere");
}
