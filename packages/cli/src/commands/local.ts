import { captureDestination } from "@quillmere/api-client/backend-choice.ts";
import { daemonAnswers, ensureDaemon } from "@quillmere/daemon/ensure-daemon.ts";
import { readRunningCopy } from "@quillmere/daemon/running-copy.ts";
import { stopDaemon } from "@quillmere/daemon/stop-daemon.ts";
import { readArguments } from "../arguments.ts";
import type { Command } from "../command.ts";
import { ownCommand } from "../own-command.ts";

/** Starts, stops or describes this computer's daemon. */
export const local: Command = async ({ env, args, print }) => {
  const [what] = readArguments(args, { verb: "local", values: ["start, stop or status"] }).values;
  switch (what) {
    case "start":
      await ensureDaemon(env, ownCommand());
      print("The Local daemon is answering.");
      return;
    case "stop":
      if (!(await daemonAnswers(env))) {
        print("The Local daemon was not running.");
        return;
      }
      await stopDaemon(env);
      print("The Local daemon has stopped.");
      return;
    case "status": {
      const copy = (await daemonAnswers(env)) ? readRunningCopy(env) : undefined;
      const { kind, line } = captureDestination(env);
      print(
        copy
          ? `The Local daemon ${copy.version} is answering (pid ${copy.pid}, since ${copy.startedAt}).`
          : "The Local daemon is not running. Start it with quillmere local start.",
      );
      print(
        kind
          ? `Sessions are saved to: ${line}.`
          : "Nothing is saved on this computer yet. Run quillmere enable in a repository.",
      );
      return;
    }
    default:
      throw new Error(`quillmere local does not know "${what}". Run quillmere help local.`);
  }
};
