import { statSync } from "node:fs";
import { compareClientVersions } from "@quillmere/api-client/client-verdict.ts";
import { certainEnabledRepositories } from "@quillmere/api-client/enabled-repositories.ts";
import { localPaths, socketHurdle } from "@quillmere/api-client/local-paths.ts";
import { VERSION } from "@quillmere/api-client/release.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { freeMemoryAtRest } from "@quillmere/computer/memory/free-memory.ts";
import { collectInOneThread } from "@quillmere/computer/memory/garbage-collection.ts";
import { Daemon, type ProgramFate } from "@quillmere/daemon/daemon.ts";
import {
  daemonAnswers,
  ensureDaemon,
  PATIENT_PROBE_MS,
  startDaemon,
} from "@quillmere/daemon/ensure-daemon.ts";
import { DaemonLog } from "@quillmere/daemon/log.ts";
import { readRunningCopy } from "@quillmere/daemon/running-copy.ts";
import { stopDaemon } from "@quillmere/daemon/stop-daemon.ts";
import { readArguments } from "../arguments.ts";
import type { Command, Surroundings } from "../command.ts";
import { ownCommand } from "../own-command.ts";

/** A build or an upgrade takes the program's folder away for a moment. */
const REMOVED_AFTER_MS = 60_000;

/** Runs this computer's daemon, until it is told to end. */
export const captureTailer: Command = async (surroundings) => {
  const { env, args, now } = surroundings;
  const { flags } = readArguments(args, { verb: "capture-tailer", flags: ["if-older"] });
  if (flags.has("if-older")) return replaceOlder(surroundings);
  // What the daemon keeps is for this person only.
  process.umask(0o077);
  collectInOneThread();
  const programFate = fateOf(import.meta.dirname, now);
  const isWanted = () => savesRepositories(env);
  try {
    const daemon = await Daemon.start({ env, version: VERSION, programFate, isWanted });
    if (!daemon) return;
    const onSignal = () => {
      process.once("SIGTERM", () => process.exit(1)).once("SIGINT", () => process.exit(1));
      void daemon.stop();
    };
    process.once("SIGTERM", onSignal).once("SIGINT", onSignal);
    freeMemoryAtRest();
    await daemon.ended;
  } catch (error) {
    // A newer build that took this one's place takes away files that its start still needed.
    if (programFate() !== "replaced") {
      noteFault(error, surroundings);
      throw error;
    }
  }
  if (programFate() === "replaced") startDaemon(env, ownCommand());
};

/** A list that cannot be read may name some. */
function savesRepositories(env: Environment): boolean {
  try {
    return certainEnabledRepositories(env).length > 0;
  } catch {
    return true;
  }
}

function noteFault(error: unknown, { env, now }: Surroundings): void {
  const { log, socket } = localPaths(env);
  const kept = new DaemonLog(log, now);
  const hurdle = socketHurdle(socket);
  if (hurdle) kept.line(hurdle);
  else kept.fault(error, "start");
}

/** After an upgrade the daemon of the older release hands over to this one. */
async function replaceOlder({ env, print }: Surroundings): Promise<void> {
  const running = readRunningCopy(env);
  if (!running || compareClientVersions(running.version, VERSION) >= 0) return;
  if (!(await daemonAnswers(env, PATIENT_PROBE_MS))) return;
  await stopDaemon(env);
  await ensureDaemon(env, ownCommand());
  // An older app may have started its own copy again meanwhile.
  if (readRunningCopy(env)?.version !== VERSION) return;
  print(`The background copy runs ${VERSION} now.`);
}

/** Tells later what became of the folder. */
function fateOf(folder: string, now: () => number): () => ProgramFate {
  const inodeNow = () => statSync(folder, { throwIfNoEntry: false })?.ino;
  const inode = inodeNow();
  let goneSince: number | undefined;
  return () => {
    const found = inodeNow();
    if (found !== undefined || inode === undefined) {
      goneSince = undefined;
      return found === inode ? "in place" : "replaced";
    }
    goneSince ??= now();
    return now() - goneSince < REMOVED_AFTER_MS ? "in place" : "removed";
  };
}
