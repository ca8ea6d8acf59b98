import type { Environment } from "../environment.ts";

const VARIABLE = "NoDefaultCurrentDirectoryInExePath";
/** Tells our value from that of people who set the variable themselves, for all programs. */
const OURS = "quillmere";

/**
 * Windows looks for a program in the working folder first: git, asked in a repository, would be the
 * `git.exe` that somebody committed there. For a program's `main.ts`, before it starts others.
 */
export function startNothingFromWorkingFolder(process: {
  platform: NodeJS.Platform;
  env: Record<string, string | undefined>;
}): void {
  if (process.platform === "win32") process.env[VARIABLE] ??= OURS;
}

/** For agents: their commands find the scripts of their folder as in the person's own terminal. */
export function asInTerminal(env: Environment): Environment {
  return env[VARIABLE] === OURS ? { ...env, [VARIABLE]: undefined } : env;
}
