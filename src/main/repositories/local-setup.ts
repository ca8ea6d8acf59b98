import { type Environment, homeFolder } from "@quillmere/computer/environment.ts";
import type { ActionResult } from "../../shared/channels.ts";
import { binaryEnv, type CliCommand } from "../cli/command.ts";
import type { CliInstallOutcome } from "../cli/install-cli.ts";
import { CONFIRMED_MOVE } from "./enable-repositories.ts";
import { type Lines, runEnable } from "./run-enable.ts";

interface LocalSetupOptions {
  env: Environment;
  /** Installs the command; absent when this app carries none. */
  install?: () => Promise<CliInstallOutcome>;
  /** Sets Local up where nothing can be installed. */
  fallback: CliCommand | undefined;
  onLine: Lines;
  /** The person confirmed that this computer moves to Local. */
  move: boolean;
}

/**
 * Sets this computer up for Local, with the installed command: the tool notes the path of the copy
 * that did it in hooks and in the login item.
 */
export async function setUpLocal(options: LocalSetupOptions): Promise<ActionResult> {
  const { env, install, fallback, onLine, move } = options;
  let cli = fallback;
  if (install) {
    const outcome = await install();
    if (!outcome.ok) return outcome;
    for (const line of outcome.lines) onLine(line);
    cli = { command: outcome.bin, args: [], env: binaryEnv(env), kind: "binary" };
  }
  const args = ["enable", "--local", "--no-folder", ...(move ? CONFIRMED_MOVE : [])];
  return runEnable(cli, args, {
    cwd: homeFolder(env),
    onLine,
    timeoutMessage:
      "Setting up Local took longer than 5 minutes and was stopped. Run quillmere enable --local in a terminal to see why.",
  });
}

/** Lets this computer save to the hosted service again. */
export function moveToHosted(cli: CliCommand | undefined, env: Environment): Promise<ActionResult> {
  return runEnable(cli, ["enable", "--hosted", "--no-folder", ...CONFIRMED_MOVE], {
    cwd: homeFolder(env),
    timeoutMessage:
      "Moving back took longer than 5 minutes and was stopped. Run quillmere enable --hosted in a terminal to see why.",
  });
}
