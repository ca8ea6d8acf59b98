import { daemonAnswers, PATIENT_PROBE_MS } from "@quillmere/daemon/ensure-daemon.ts";
import {
  commandLineOf,
  DAEMON_COMMAND,
  endStuckCopy,
  type RunningCopy,
  readRunningCopy,
  seemsStuck,
} from "@quillmere/daemon/running-copy.ts";
import { stopDaemon } from "@quillmere/daemon/stop-daemon.ts";
import type { Surroundings } from "./command.ts";

/** The daemon whose process is there, whether or not it answers. */
export async function runningDaemon({
  env,
  platform,
}: Pick<Surroundings, "env" | "platform">): Promise<RunningCopy | undefined> {
  const copy = readRunningCopy(env);
  const line = copy ? await commandLineOf(copy.pid, platform) : "";
  // Process ids are used again.
  return line.includes(DAEMON_COMMAND) ? copy : undefined;
}

/** Ends this computer's daemon, also one that hears nothing any more. Answers whether one ran. */
export async function endDaemon({
  env,
  platform,
  now,
}: Pick<Surroundings, "env" | "platform" | "now">): Promise<boolean> {
  const answers = await daemonAnswers(env);
  const copy = await runningDaemon({ env, platform });
  if (!answers && !copy) return false;
  const isStuck =
    !answers && copy && seemsStuck(copy, now()) && !(await daemonAnswers(env, PATIENT_PROBE_MS));
  if (isStuck) await endStuckCopy(copy, platform);
  else await stopDaemon(env);
  return true;
}
