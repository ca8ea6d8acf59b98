import { spawnSync } from "node:child_process";
import type { ShellState } from "../shared/shell-state.ts";
import type { CliCommand } from "./cli/command.ts";

const LONGEST_ANSWER_MS = 30_000;

/** Whether the app's command-line tool runs, and as what. */
export function checkCli(cli: CliCommand | undefined): { works: boolean; line: string } {
  if (!cli) return { works: false, line: "NOT FOUND" };
  const { error, status, stdout } = spawnSync(cli.command, [...cli.args, "--version"], {
    env: cli.env,
    encoding: "utf8",
    timeout: LONGEST_ANSWER_MS,
    windowsHide: true,
  });
  if (status === 0) return { works: true, line: `${cli.kind} ${stdout.trim()}` };
  return { works: false, line: `${cli.kind} FAILED (${error?.message || `exit ${status}`})` };
}

export function smokeLine(
  { backend, ready, apiUrl }: ShellState,
  cli: string,
  repoCount: number,
): string {
  const api = apiUrl ?? "none";
  return `smoke: ok (backend=${backend}, ready=${ready}, api=${api}, cli=${cli}, repos=${repoCount})`;
}
