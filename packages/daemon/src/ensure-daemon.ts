import { type ChildProcess, spawn } from "node:child_process";
import { setTimeout as sleep } from "node:timers/promises";
import { askSocket } from "@quillmere/api-client/ask-daemon.ts";
import { localPaths, socketHurdle } from "@quillmere/api-client/local-paths.ts";
import { type Environment, homeFolder } from "@quillmere/computer/environment.ts";
import { THREAD_MEMORY, YOUNG_MEMORY } from "@quillmere/computer/memory/thread-memory.ts";
import { DaemonLock } from "./lock.ts";
import { DAEMON_COMMAND } from "./running-copy.ts";

const PROBE_MS = 500;
/** A copy at rest tells nothing by itself, and one that was swapped out needs a moment to wake. */
export const PATIENT_PROBE_MS = 5_000;
/** A busy computer needs long. A copy that cannot start ends by itself before. */
const START_MS = 30_000;
const PAUSE_MS = 50;

/** How the tool is started: `args` stand before the words of a command. */
export interface ToolCommand {
  program: string;
  args: string[];
}

/** Comes back once the daemon answers; starts it when it does not. */
export async function ensureDaemon(env: Environment, tool: ToolCommand): Promise<void> {
  if (await daemonAnswers(env)) return;
  const hurdle = socketHurdle(localPaths(env).socket);
  if (hurdle) throw new Error(hurdle);
  let started = startDaemon(env, tool);
  const tooLate = AbortSignal.timeout(START_MS);
  while (!tooLate.aborted && !started.exitCode) {
    await sleep(PAUSE_MS);
    if (await daemonAnswers(env)) return;
    const hasEnded = started.exitCode !== null || started.signalCode !== null;
    // It was killed, or it gave way to a copy that has ended since.
    if (hasEnded && DaemonLock.isFree(env)) started = startDaemon(env, tool);
  }
  // The one that was there all the time may only be slow.
  if (await daemonAnswers(env, PATIENT_PROBE_MS)) return;
  throw new Error("Quillmere Local did not start. The reason is in ~/.quillmere/local/daemon.log.");
}

export async function daemonAnswers(env: Environment, withinMs = PROBE_MS): Promise<boolean> {
  const health = { path: "/trpc/health.ping", signal: AbortSignal.timeout(withinMs) };
  try {
    return (await askSocket(localPaths(env).socket, health)).status === 200;
  } catch {
    return false;
  }
}

/** Outlives this process. One start too many costs nothing: the second daemon ends at once. */
export function startDaemon(env: Environment, { program, args }: ToolCommand): ChildProcess {
  // A release runs without a script, and has these flags built in.
  const flags = args.length > 0 ? YOUNG_MEMORY : [];
  const child = spawn(program, [...flags, ...args, DAEMON_COMMAND], {
    cwd: homeFolder(env),
    env: daemonEnvironment(env),
    detached: true,
    stdio: "ignore",
    windowsHide: true,
  });
  child.on("error", () => undefined);
  child.unref();
  return child;
}

/** What counts for one process or one of git's commands only must not reach a daemon. */
function daemonEnvironment(env: Environment): Environment {
  const isPassing = (name: string) =>
    name.startsWith("GIT_") ||
    name === "QUILLMERE_BACKEND" ||
    name === "QUILLMERE_REPOSITORY_BACKEND";
  const lasting = Object.entries(env).filter(([name]) => !isPassing(name));
  return { ...Object.fromEntries(lasting), ...THREAD_MEMORY };
}
