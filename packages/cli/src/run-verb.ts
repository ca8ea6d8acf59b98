import { text } from "node:stream/consumers";
import type { Command } from "./command.ts";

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

/** Runs one command to its end, and the process with it. */
export async function runVerb(
  verb: string,
  rest: readonly string[],
  { env, platform, stdin, stdout, stderr, exit, cwd }: NodeJS.Process,
): Promise<void> {
  const isFreeText = FREE_TEXT.test([verb, ...rest].join(" "));
  const json = isFreeText ? rest.at(-1) === "--json" : rest.includes("--json");
  const others = isFreeText ? rest.slice(0, -1) : rest.filter((word) => word !== "--json");
  let status = 0;
  try {
    const command = Object.hasOwn(VERBS, verb) ? await VERBS[verb]?.() : undefined;
    if (!command) throw new Error(`Unknown command ${verb}. Run quillmere help.`);
    await command({
      env,
      cwd: cwd(),
      args: json ? [...others] : [...rest],
      json,
      isTerminal: stdin.isTTY === true,
      platform,
      now: Date.now,
      print: (line) => stdout.write(`${line}\n`),
      note: (line) => stderr.write(`${line}\n`),
      readInput: () => text(stdin),
    });
  } catch (error) {
    status = 1;
    const failure = error instanceof Error ? error : new Error(String(error));
    if (env.QUILLMERE_DEBUG === "1") stderr.write(`${failure.stack}\n`);
    stderr.write(`${failure.message}\n`);
  }
  // An answer may be long: it goes out whole before the process ends.
  stdout.write("", () => stderr.write("", () => exit(status)));
}
