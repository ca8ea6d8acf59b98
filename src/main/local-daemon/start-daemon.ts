import { spawn } from "node:child_process";
import { THREAD_MEMORY, YOUNG_MEMORY } from "@quillmere/computer/memory/thread-memory.ts";
import type { CliCommand } from "../cli/command.ts";

/** Starts the Local daemon, which outlives the app. A spare start ends by itself. */
export function startDaemon(cli: CliCommand | undefined, home: string): void {
  if (!cli) throw new Error("no Quillmere command to start the Local daemon with");
  const flags = cli.kind === "script" ? YOUNG_MEMORY : [];
  const daemon = spawn(cli.command, [...flags, ...cli.args, "capture-tailer"], {
    cwd: home,
    env: { ...cli.env, ...THREAD_MEMORY },
    detached: true,
    stdio: "ignore",
    windowsHide: true,
  });
  // The next check sees whether it came up.
  daemon.on("error", () => {});
  daemon.unref();
}
