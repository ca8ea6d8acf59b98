import type { Environment } from "@quillmere/computer/environment.ts";
import { runFile } from "../cli/run.ts";

const LONGEST_ANSWER_MS = 5_000;
const LONGEST_START_MS = 10_000;

interface GitStatus {
  installed: boolean;
  /** The app can start git's installer. */
  canInstall: boolean;
}

export async function gitStatus(platform: string, env: Environment): Promise<GitStatus> {
  const works = async (file: string, args: string[]) =>
    (await runFile(file, args, { env, timeoutMs: LONGEST_ANSWER_MS })).code === 0;
  // Without the developer tools, git on a Mac is a program that only asks to install them.
  if (platform === "darwin" && !(await works("xcode-select", ["-p"]))) {
    return { installed: false, canInstall: true };
  }
  return { installed: await works("git", ["--version"]), canInstall: false };
}

/** Opens the installer of the Mac's developer tools, which runs in a window of its own. */
export async function installGit(env: Environment): Promise<void> {
  await runFile("xcode-select", ["--install"], { env, timeoutMs: LONGEST_START_MS });
}
