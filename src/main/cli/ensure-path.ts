import { realpathSync } from "node:fs";
import { appendFile, mkdir, readFile } from "node:fs/promises";
import { dirname } from "node:path";
import { type Environment, homeFolder } from "@quillmere/computer/environment.ts";
import { installDir, installedBin } from "./install-paths.ts";
import { loginShellLookup } from "./login-shell-lookup.ts";
import type { PathOutcome } from "./path-outcome.ts";
import { shellStartup } from "./start-up-file.ts";
import { ensureWindowsPath } from "./windows-path.ts";

export interface PathFacts {
  env: Environment;
  /** The person's login shell. */
  shell: string | undefined;
  platform: string;
}

/** Puts the install folder on the PATH of new terminals, unless one finds another command first. */
export async function ensurePath({ env, shell, platform }: PathFacts): Promise<PathOutcome> {
  const folder = installDir(env);
  if (platform === "win32") return ensureWindowsPath(folder, env);
  const bin = installedBin(env, platform);
  const startUp = shellStartup(folder, { shell, home: homeFolder(env), platform });
  const { file: rc, line } = startUp;

  const terminal = await loginShellLookup(shell, folder, env);
  if (terminal?.found) {
    const isSame = terminal.found === bin || realPath(terminal.found) === realPath(bin);
    return isSame ? { status: "on-path" } : { status: "other-first", other: terminal.found, line };
  }
  if (terminal?.onPath) return { status: "on-path" };
  if (env.QUILLMERE_NO_MODIFY_PATH === "1" || terminal?.noModifyPath) {
    return { status: "not-changed", line };
  }

  const text = await readFile(rc, "utf8").catch(() => "");
  if (text.includes(folder) || text.includes(startUp.folder)) return { status: "already", rc };
  try {
    await mkdir(dirname(rc), { recursive: true });
    await appendFile(rc, `\n# Quillmere CLI\n${line}\n`);
    return { status: "added", rc };
  } catch {
    return { status: "not-changed", line };
  }
}

function realPath(file: string): string | undefined {
  try {
    return realpathSync(file);
  } catch {
    return undefined;
  }
}
