import { accessSync, constants, statSync } from "node:fs";
import { delimiter, join } from "node:path";
import type { Environment } from "../environment.ts";

/** Installers of packages leave scripts there: `programStart` knows what they run. */
const WINDOWS_ENDINGS = [".exe", ".cmd", ".ps1"];

/** Where a program lies, by the folders of `env.PATH`. */
export function findProgram(
  name: string,
  env: Environment,
  platform: NodeJS.Platform,
): string | undefined {
  const endings = platform === "win32" ? WINDOWS_ENDINGS : [""];
  const folders = (env.PATH ?? "").split(delimiter).filter(Boolean);
  return folders
    .flatMap((folder) => endings.map((ending) => join(folder, name + ending)))
    .find(isProgram);
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
