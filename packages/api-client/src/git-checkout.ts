import { execFile, execFileSync } from "node:child_process";
import { realpathSync } from "node:fs";
import { basename, dirname } from "node:path";
import { promisify } from "node:util";

const TIME_LIMIT_MS = 2_000;
const COMMON_FOLDER = ["rev-parse", "--path-format=absolute", "--git-common-dir"];

/**
 * The main checkout that a folder belongs to, also from inside a linked worktree. Blocks the thread
 * while git runs.
 */
export function gitCheckoutRoot(folder: string): string | undefined {
  try {
    const answer = execFileSync("git", COMMON_FOLDER, {
      ...optionsIn(folder),
      encoding: "utf8",
      stdio: ["ignore", "pipe", "ignore"],
    });
    return rootOfCommonFolder(answer.trim());
  } catch {
    return undefined;
  }
}

/** `gitCheckoutRoot` for callers that must keep their event loop free. */
export async function findGitCheckoutRoot(folder: string): Promise<string | undefined> {
  try {
    const { stdout } = await promisify(execFile)("git", COMMON_FOLDER, optionsIn(folder));
    return rootOfCommonFolder(stdout.trim());
  } catch {
    return undefined;
  }
}

/** "git@host:owner/name" and "https://host/owner/name" have an owner. */
export function ownerFromRemote(remote: string): string | undefined {
  const short = /^[^\s/:@]+@[^\s/:]+:([^\s/]+)\/[^\s/]+$/.exec(remote)?.[1];
  if (short) return short;
  const [owner, name] = URL.parse(remote)?.pathname.split("/").filter(Boolean) ?? [];
  return name ? owner : undefined;
}

function rootOfCommonFolder(commonFolder: string): string {
  return realpathSync(basename(commonFolder) === ".git" ? dirname(commonFolder) : commonFolder);
}

/** A program started from a git hook inherits variables that point git at the hook's repository. */
function optionsIn(folder: string) {
  // biome-ignore lint/style/noProcessEnv: what a child inherits anyway, less what would mislead it.
  const env = { ...process.env, GIT_DIR: undefined, GIT_COMMON_DIR: undefined };
  return { cwd: folder, env, timeout: TIME_LIMIT_MS, windowsHide: true };
}
