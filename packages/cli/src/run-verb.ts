import type { Readable, Writable } from "node:stream";
import { text } from "node:stream/consumers";
import type { Environment } from "@quillmere/computer/environment.ts";
import { errorCode } from "@quillmere/computer/files/error-code.ts";
import { printable, printableJson } from "@quillmere/computer/printable.ts";
import type { Command } from "./command.ts";
import { failureSentence } from "./failure-sentence.ts";

/** Every verb with the module that does it, loaded when it is called. */
const VERBS: Readonly<Record<string, () => Promise<Command>>> = {
  "capture-tailer": async () => (await import("./commands/capture-tailer.ts")).captureTailer,
  disable: async () => (await import("./commands/disable.ts")).disable,
  enable: async () => (await import("./commands/enable.ts")).enable,
  fork: async () => (await import("./commands/fork.ts")).fork,
  help: async () => (await import("./commands/help.ts")).help,
  hook: async () => (await import("./commands/hook.ts")).hook,
  import: async () => (await import("./commands/import.ts")).importSessions,
  issue: async () => (await import("./commands/issue.ts")).issue,
  local: async () => (await import("./commands/local.ts")).local,
  login: async () => (await import("./commands/login.ts")).login,
  logout: async () => (await import("./commands/logout.ts")).logout,
  memory: async () => (await import("./commands/memory.ts")).memory,
  promote: async () => (await import("./commands/promote.ts")).promote,
  run: async () => (await import("./commands/run.ts")).run,
  runtime: async () => (await import("./commands/runtime.ts")).runtime,
  session: async () => (await import("./commands/session.ts")).session,
  team: async () => (await import("./commands/team.ts")).team,
  telemetry: async () => (await import("./commands/telemetry.ts")).telemetry,
  tui: async () => (await import("./commands/tui.ts")).tui,
  update: async () => (await import("./commands/update.ts")).update,
  watch: async () => (await import("./commands/watch.ts")).watch,
  why: async () => (await import("./commands/why.ts")).why,
  workspaces: async () => (await import("./commands/workspaces.ts")).workspaces,
};

/** Here a person's own words come last: they may read "--json" themselves. */
const FREE_TEXT = /^(?:team (?:create|rename|invite)|memory (?:teammates|key (?:new|use)))\b/;

/** These also answer programs. The others refuse "--json" as an option that they do not know. */
const FOR_PROGRAMS = /^(?:fork|issue|memory|session|team|why|runtime (?:approvals|harnesses))\b/;

const HELP = new Set(["--help", "-h"]);

/** What a command takes of the process that it runs in. */
interface ToolProcess {
  env: Environment;
  platform: NodeJS.Platform;
  stdin: Readable & { isTTY?: boolean };
  stdout: Writable;
  stderr: Writable;
  cwd(): string;
  exit(status: number): void;
}

/** Runs one command to its end, and the process with it. */
export async function runVerb(
  verb: string,
  rest: readonly string[],
  process: ToolProcess,
): Promise<void> {
  if (HELP.has(verb)) return runVerb("help", [], process);
  const { env, platform, stdin, stdout, stderr, exit } = process;
  const words = [verb, ...rest].join(" ");
  const isFreeText = FREE_TEXT.test(words);
  const isForProgram = isFreeText ? rest.at(-1) === "--json" : rest.includes("--json");
  // Only for people: a program may pass on a name, such as a team's, that happens to be "-h".
  if (!isForProgram && rest.some((word) => HELP.has(word))) {
    return runVerb("help", verb === "help" ? [] : [verb], process);
  }
  const json = isForProgram && FOR_PROGRAMS.test(words);
  const others = isFreeText ? rest.slice(0, -1) : rest.filter((word) => word !== "--json");
  const note = (line: string) => stderr.write(`${printable(line)}\n`);
  let status = 0;
  const fail = (error: unknown) => {
    status = 1;
    if (env.QUILLMERE_DEBUG === "1" && error instanceof Error) note(error.stack ?? error.name);
    if (!isToldAlready(error)) note(failureSentence(error));
  };
  // Whoever reads may leave early, as "head" does: the work is finished all the same.
  for (const stream of [stdout, stderr]) stream.on("error", () => undefined);
  let unwritten: Error | null | undefined;
  try {
    const command = Object.hasOwn(VERBS, verb) ? await VERBS[verb]?.() : undefined;
    if (!command) throw new Error(`Unknown command ${verb}. Run quillmere help.`);
    await command({
      env,
      cwd: workingFolder(process),
      args: json ? [...others] : [...rest],
      json,
      isTerminal: stdin.isTTY === true,
      platform,
      now: Date.now,
      print: (line) => {
        stdout.write(`${json ? printableJson(line) : printable(line)}\n`, (error) => {
          unwritten ??= error;
        });
      },
      note,
      readInput: () => text(stdin),
    });
  } catch (error) {
    fail(error);
  }
  // An answer may be long: it goes out whole before the process ends.
  stdout.write("", () => {
    if (unwritten && errorCode(unwritten) !== "EPIPE") fail(unwritten);
    stderr.write("", () => exit(status));
  });
}

/** The client says by itself, and at once, that the service no longer serves this copy. */
function isToldAlready(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  return error.name === "ClientTooOldError" || isToldAlready(error.cause);
}

/** It may have been removed under a shell or an agent, which still know its name. */
function workingFolder({ cwd, env }: ToolProcess): string {
  try {
    return cwd();
  } catch {
    return env.PWD || "/";
  }
}
