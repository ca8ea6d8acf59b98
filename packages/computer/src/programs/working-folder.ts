import { mergePaths } from "@quillmere/session-runtime/agent-path.ts";
import type { Environment } from "../environment.ts";

const VARIABLE = "NoDefaultCurrentDirectoryInExePath";
/** Tells our value from that of people who set the variable themselves, for all programs. */
const OURS = "quillmere";

/**
 * Windows looks for a program in the working folder first, and every system does with a `PATH` that names a
 * relative one, such as "./node_modules/.bin": git, asked in a repository, would be a program that somebody
 * committed there. For a program's `main.ts`, before it starts others.
 */
export function startNothingFromWorkingFolder(process: {
  platform: NodeJS.Platform;
  env: Record<string, string | undefined>;
}): void {
  const { env, platform } = process;
  const isWindows = platform === "win32";
  if (isWindows) env[VARIABLE] ??= OURS;
  if (env.PATH) env.PATH = mergePaths([env.PATH], isWindows ? ";" : ":");
}

/** For agents: their commands find the scripts of their folder as in the person's own terminal. */
export function asInTerminal(env: Environment): Environment {
  return env[VARIABLE] === OURS ? { ...env, [VARIABLE]: undefined } : env;
}
