import { type ChildProcess, spawn } from "node:child_process";
import { existsSync, readdirSync } from "node:fs";
import { homedir } from "node:os";
import { text } from "node:stream/consumers";
import type { Environment } from "@quillmere/auth-client/environment.ts";
import {
  agentSearchPath,
  MARKER,
  parseShellPath,
  type Surroundings,
} from "@quillmere/session-runtime/agent-path.ts";

const TIME_LIMIT_MS = 3_000;
const PRINT_PATH = `printf '%s%s%s' '${MARKER}' "$PATH" '${MARKER}'`;

/**
 * Widens `PATH` in the environment that it is given, so that every child finds the agents: at once
 * by the folders they are known to install into, then by what the person's login shell says.
 * Answers the `PATH` in effect; never fails.
 */
export async function applyAgentPath(env: Record<string, string | undefined>): Promise<string> {
  env.PATH = agentSearchPath(surroundingsOf(env));
  const shellPath = await readLoginShellPath({ env });
  env.PATH = agentSearchPath(surroundingsOf(env), shellPath);
  return env.PATH;
}

function surroundingsOf(env: Environment): Surroundings {
  return {
    env,
    home: homedir(),
    platform: process.platform,
    folders: { exists: existsSync, list: listFolder },
  };
}

function listFolder(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/** The `PATH` of the person's terminal, or nothing when their shell does not tell it in time. */
export async function readLoginShellPath({
  env,
  shell = env.SHELL,
  timeoutMs = TIME_LIMIT_MS,
}: {
  env: Environment;
  shell?: string;
  timeoutMs?: number;
}): Promise<string | undefined> {
  const surroundings = { ...env, QUILLMERE_READING_PATH: "1" };
  const printed = await askLoginShell(PRINT_PATH, { env: surroundings, shell, timeoutMs });
  return parseShellPath(printed ?? "");
}

/**
 * What the person's login shell prints for a command, with all that their start-up files print.
 * Nothing when there is no shell, when it is late, and on Windows.
 */
export async function askLoginShell(
  command: string,
  { env, shell, timeoutMs }: { env: Environment; shell: string | undefined; timeoutMs: number },
): Promise<string | undefined> {
  if (!shell || process.platform === "win32") return undefined;
  let timer: NodeJS.Timeout | undefined;
  try {
    // Login and interactive, so that every start-up file runs as in a terminal.
    const child = spawn(shell, ["-l", "-i", "-c", command], {
      env,
      stdio: ["ignore", "pipe", "ignore"],
      detached: true,
      windowsHide: true,
    });
    const late = new Promise<undefined>((resolve) => {
      timer = setTimeout(() => {
        killShellGroup(child);
        resolve(undefined);
      }, timeoutMs);
      timer.unref();
    });
    const failed = new Promise<undefined>((resolve) => {
      child.on("error", () => resolve(undefined));
    });
    return await Promise.race([text(child.stdout), late, failed]);
  } catch {
    return undefined;
  } finally {
    clearTimeout(timer);
  }
}

/** Ends the shell and everything that its start-up files started. */
function killShellGroup(child: ChildProcess): void {
  try {
    if (child.pid !== undefined) {
      process.kill(-child.pid, "SIGKILL");
      return;
    }
  } catch {
    // No group of its own.
  }
  child.kill("SIGKILL");
}
