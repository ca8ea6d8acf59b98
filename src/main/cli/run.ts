import { execFile, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { basename } from "node:path";
import type { Environment } from "@quillmere/computer/environment.ts";
import { parseJson } from "@quillmere/computer/files/json-file.ts";
import { messageOf } from "@quillmere/schema/words.ts";
import { z } from "zod";
import type { ActionResult } from "../../shared/channels.ts";
import { endWithApp } from "../quit/leftovers.ts";
import type { CliCommand } from "./command.ts";
import { cliFailure } from "./printed-lines.ts";

const MAX_FILE_OUTPUT = 1_048_576;

export const NO_COMMAND =
  "This app could not find the quillmere command. Set up Quillmere Local from Setup, then try again.";
const TOO_LONG = "The quillmere command took too long and was stopped. Try again.";
export const UNKNOWN_FORM =
  "The quillmere command answered in a form this app does not know. Update Quillmere.";

interface RunFileResult {
  /** Nothing when the program did not start, took too long or printed too much. */
  code: number | undefined;
  stdout: string;
}

interface RunFileOptions {
  env: Environment;
  timeoutMs?: number;
}

/** Runs any program, without a shell and without input. Never rejects. */
export function runFile(
  file: string,
  args: string[],
  { env, timeoutMs = 30_000 }: RunFileOptions,
): Promise<RunFileResult> {
  // The option `timeout` passes an answer that is taken up late for an empty one.
  const signal = AbortSignal.timeout(timeoutMs);
  const settings = { env, signal, maxBuffer: MAX_FILE_OUTPUT, windowsHide: true };
  return new Promise((resolve) => {
    const child = execFile(file, args, settings, (error, stdout) => {
      const code = error ? error.code : 0;
      resolve({ code: typeof code === "number" ? code : undefined, stdout });
    });
    child.stdin?.on("error", () => {}).end();
  });
}

export interface RunOptions {
  cwd?: string;
  timeoutMs?: number;
}

/**
 * Runs a command whose whole output is one JSON value. Rejects on any failure. It is a question that
 * only the app asks, and ends with it.
 */
export async function runCliJson(
  cli: CliCommand | undefined,
  args: string[],
  { cwd, env, timeoutMs = 15_000 }: RunOptions & { env?: Environment } = {},
): Promise<unknown> {
  if (!cli) throw new Error(NO_COMMAND);
  const line = `quillmere ${args.join(" ")}`;
  const laidOver = { ...cli, env: { ...cli.env, ...env } };
  const ending = await runToEnd(laidOver, args, { cwd, timeoutMs, endsWithApp: true });
  if (!ending) throw new Error(`${line} timed out after ${timeoutMs}ms`);
  const { status, stdout, stderr } = ending;
  if (status !== 0) {
    const reason = stderr.trim();
    throw new Error(`${line} failed (exit ${status})${reason && `: ${reason}`}`);
  }
  try {
    return JSON.parse(stdout);
  } catch (cause) {
    throw new Error(`${line} printed unparseable JSON: ${stdout.slice(0, 200)}`, { cause });
  }
}

const CliAnswer = z.looseObject({ v: z.literal(1) });
export type CliJsonResult = ActionResult<{ value: z.infer<typeof CliAnswer> }>;

/**
 * Runs a command that may change something, with "--json": its last line is the answer. It finishes also
 * when the person quits. Never rejects. A secret goes to `stdin`, never into the arguments.
 */
export async function runQuillmereJson(
  cli: CliCommand | undefined,
  args: string[],
  { cwd, stdin, timeoutMs = 30_000 }: RunOptions & { stdin?: string } = {},
): Promise<CliJsonResult> {
  if (!cli) return { ok: false, message: NO_COMMAND };
  let ending: Ending | undefined;
  try {
    ending = await runToEnd(cli, [...args, "--json"], { cwd, stdin, timeoutMs });
  } catch (error) {
    return { ok: false, message: `Could not start the quillmere command: ${messageOf(error)}` };
  }
  if (!ending) return { ok: false, message: TOO_LONG };
  const { status, stdout, stderr } = ending;
  if (status !== 0) return { ok: false, message: cliFailure(stderr, status) };
  const lastLine = stdout.trim().split("\n").at(-1) ?? "";
  const value = CliAnswer.safeParse(parseJson(lastLine)).data;
  return value ? { ok: true, value } : { ok: false, message: UNKNOWN_FORM };
}

interface RunToEndOptions {
  cwd?: string;
  stdin?: string;
  timeoutMs: number;
  /** Without it a command that changes something finishes, also when the person quits meanwhile. */
  endsWithApp?: boolean;
  /** Hears both streams as they come. */
  hear?: (printed: string, from: PrintedTo) => void;
}

export type PrintedTo = "stdout" | "stderr";

interface Ending {
  /** Null when a signal ended the command. */
  status: number | null;
  stdout: string;
  stderr: string;
}

/** Answers nothing when the command was killed at its time-out; rejects when it did not start. */
export function runToEnd(
  cli: CliCommand,
  args: string[],
  { cwd, stdin, timeoutMs, endsWithApp = false, hear = () => {} }: RunToEndOptions,
): Promise<Ending | undefined> {
  return new Promise((resolve, reject) => {
    const child = spawn(cli.command, [...cli.args, ...args], {
      cwd,
      env: cli.env,
      stdio: [stdin === undefined ? "ignore" : "pipe", "pipe", "pipe"],
      windowsHide: true,
    });
    if (endsWithApp) endWithApp(child);
    const printed = { stdout: "", stderr: "" };
    for (const from of ["stdout", "stderr"] as const) {
      child[from]?.setEncoding("utf8").on("data", (chunk) => {
        printed[from] += chunk;
        hear(chunk, from);
      });
    }
    // A command that ends without reading closes the stream early.
    child.stdin?.on("error", () => {}).end(stdin);
    const timer = setTimeout(() => {
      resolve(undefined);
      child.kill("SIGKILL");
    }, timeoutMs);
    child.on("error", (error) => {
      clearTimeout(timer);
      // Node names the program as missing when it is the folder.
      reject(cwd === undefined || existsSync(cwd) ? error : missingFolder(cwd, error));
    });
    child.on("close", (status) => {
      clearTimeout(timer);
      resolve({ status, ...printed });
    });
  });
}

function missingFolder(folder: string, cause: Error): Error {
  return new Error(`The folder ${basename(folder)} is not there any more.`, { cause });
}
