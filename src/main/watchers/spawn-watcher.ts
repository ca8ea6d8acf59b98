/*
 * Runs the tool's `watch` command inside a repository, copies its output to the app's log, and
 * returns it as a Child to be stopped.
 */
import { spawn } from "node:child_process";
import type { CliCommand } from "../cli/command.ts";
import { complain, say } from "../log.ts";
import { type Child, childOf } from "./child.ts";

/** Starts the capture of one watched repository. */
export function spawnWatcher(repo: string, cli: CliCommand | undefined): Child {
  if (!cli) throw new Error("There is no quillmere command to watch with.");
  const watcher = spawn(cli.command, [...cli.args, "watch"], {
    cwd: repo,
    env: cli.env,
    stdio: ["ignore", "pipe", "pipe"],
    windowsHide: true,
  });
  const line = (chunk: string) => `[watch ${repo}] ${chunk.trimEnd()}`;
  // Decoding on the stream keeps a character whole when its bytes arrive in two chunks.
  watcher.stdout.setEncoding("utf8").on("data", (chunk) => say(line(chunk)));
  watcher.stderr.setEncoding("utf8").on("data", (chunk) => complain(line(chunk)));
  return childOf(watcher);
}
