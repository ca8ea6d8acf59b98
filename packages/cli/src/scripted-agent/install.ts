import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";

// biome-ignore lint/style/noProcessEnv: how the tests run, not what the agent is given.
const BUILT = process.env.QUILLMERE_TEST_BUILD;
const AGENT = BUILT
  ? join(BUILT, "tool/bin/scripted-agent.js")
  : join(import.meta.dirname, "main.ts");

/** Each agent that it can play: its program, and the file by which it counts as signed in. */
const PLAYED = {
  claude: { program: "claude", credentials: ".claude/.credentials.json" },
  codex: { program: "codex", credentials: ".codex/auth.json" },
  opencode: { program: "opencode", credentials: ".local/share/opencode/auth.json" },
};

type Played = keyof typeof PLAYED;

export function isPlayed(name: string): name is Played {
  return Object.hasOwn(PLAYED, name);
}

interface InstallOptions {
  /** Between two steps of its scripts. */
  stepMs?: number;
  plays?: Played;
}

/**
 * Makes the scripted agent the Claude Code of a home folder, or another agent, signed in. Answers its
 * program. It is found there by everything that starts agents with this `HOME`.
 */
export function installScriptedAgent(
  home: string,
  { stepMs = 1_500, plays = "claude" }: InstallOptions = {},
): string {
  const bin = join(home, ".local/bin");
  const program = join(bin, PLAYED[plays].program);
  const credentials = join(home, PLAYED[plays].credentials);
  mkdirSync(bin, { recursive: true });
  mkdirSync(dirname(credentials), { recursive: true });
  if (!existsSync(credentials)) writeFileSync(credentials, "{}", { mode: 0o600 });
  const scripts = join(import.meta.dirname, "scripts");
  // Half of a start would be reading the same sources anew.
  const cache = join(import.meta.dirname, "../../../../node_modules/.cache/compile");
  if (process.platform === "win32") {
    const words = [process.execPath, AGENT, `--plays=${plays}`, `--scripts=${scripts}`];
    const line = words.map((word) => `"${word}"`).join(" ");
    writeFileSync(`${program}.cmd`, `@echo off\r\n${line} --step-ms=${stepMs} %*\r\n`);
    return `${program}.cmd`;
  }
  const command = `NODE_COMPILE_CACHE='${cache}' exec '${process.execPath}' '${AGENT}' --plays=${plays} --scripts='${scripts}' --step-ms=${stepMs} "$@"`;
  writeFileSync(program, `#!/bin/sh\n${command}\n`, { mode: 0o755 });
  return program;
}
