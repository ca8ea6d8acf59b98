import type { Environment } from "@quillmere/computer/environment.ts";
import { messageOf } from "@quillmere/schema/words.ts";
import type { ActionResult } from "../../shared/channels.ts";
import type { CliCommand } from "../cli/command.ts";
import { INSTALL_COMMAND } from "../cli/install-command.ts";
import { setupLine } from "../cli/printed-lines.ts";
import { type PrintedTo, runToEnd } from "../cli/run.ts";

/** A reason further up than this is no longer the reason. */
const LAST_LINES = 20;
const TELLS_FAILURE = /error|refus|could not|failed|not /i;
const MARK = /^[✓✗•!]\s*/;

export type Lines = (line: string) => void;

interface RunEnableOptions {
  cwd: string;
  onLine?: Lines;
  /** Variables for this one command. */
  env?: Environment;
  timeoutMs?: number;
  timeoutMessage: string;
}

/**
 * Runs a command that sets something up. It tells how it goes in printed lines, and its exit status
 * says whether it worked. Never rejects.
 */
export async function runEnable(
  cli: CliCommand | undefined,
  args: string[],
  { cwd, onLine = () => {}, env, timeoutMs = 300_000, timeoutMessage }: RunEnableOptions,
): Promise<ActionResult> {
  if (!cli) {
    const message = `This app could not find its Quillmere command-line tool. Install it with ${INSTALL_COMMAND}, then try again.`;
    return { ok: false, message };
  }
  const last: string[] = [];
  const unfinished = { stdout: "", stderr: "" };
  const takeLine = (raw: string) => {
    const line = setupLine(raw);
    if (line === "") return;
    last.push(line);
    if (last.length > LAST_LINES) last.shift();
    onLine(line);
  };
  const hear = (printed: string, from: PrintedTo) => {
    const lines = (unfinished[from] + printed).split("\n");
    unfinished[from] = lines.pop() ?? "";
    lines.forEach(takeLine);
  };
  // A backend that this app was started with says nothing about what the person asks for here.
  const surroundings = { ...cli.env, QUILLMERE_BACKEND: undefined, ...env };
  try {
    const ending = await runToEnd({ ...cli, env: surroundings }, args, { cwd, timeoutMs, hear });
    if (!ending) return { ok: false, message: timeoutMessage };
    Object.values(unfinished).forEach(takeLine);
    if (ending.status === 0) return { ok: true };
    return { ok: false, message: whyStopped(last, ending.status) };
  } catch (error) {
    const message = `Could not start the Quillmere command-line tool: ${messageOf(error)}`;
    return { ok: false, message };
  }
}

function whyStopped(last: string[], status: number | null): string {
  const reason = last.findLast((line) => TELLS_FAILURE.test(line)) ?? last.at(-1);
  return reason === undefined
    ? `Setup stopped (exit ${status ?? "unknown"}).`
    : `Setup stopped: ${reason.replace(MARK, "")}`;
}
