import { userInfo } from "node:os";
import path from "node:path";

/** Where this system keeps an app's files, under the account's own home whatever `HOME` says. */
export function systemProfileFolder(name: string, platform: NodeJS.Platform): string {
  const home = userInfo().homedir;
  if (platform === "darwin") return path.join(home, "Library", "Application Support", name);
  if (platform === "win32") return path.join(home, "AppData", "Roaming", name);
  return path.join(home, ".config", name);
}

export function notWritable(folder: string, cause: unknown): Error {
  return new Error(`Quillmere can't write to its profile folder, ${folder}.`, { cause });
}
