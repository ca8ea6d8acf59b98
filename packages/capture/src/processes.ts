import { execFile } from "node:child_process";
import { readdir, readFile, readlink } from "node:fs/promises";
import { basename } from "node:path";
import { promisify } from "node:util";
import type { Environment } from "@quillmere/auth-client/environment.ts";
import { isRunning } from "@quillmere/auth-client/is-running.ts";

/** The programs of the agents, by the stamp of their sessions. */
const PROGRAMS = new Map([
  ["claude", "claude-code"],
  ["codex", "codex"],
  ["gemini", "gemini"],
  ["opencode", "opencode"],
]);

export interface AgentProcess {
  harness: string;
  folder: string;
}

/** The agents that run on this computer, with the folders they work in. Windows does not tell. */
export async function runningAgents(
  platform: NodeJS.Platform,
  env: Environment,
): Promise<AgentProcess[]> {
  if (platform === "linux") return linuxAgents();
  return platform === "darwin" ? macAgents(env) : [];
}

async function linuxAgents(): Promise<AgentProcess[]> {
  const ids = (await readdir("/proc").catch(() => [])).filter((name) => /^\d+$/.test(name));
  const found = await Promise.all(
    ids.map(async (id) => {
      const words = await readFile(`/proc/${id}/cmdline`, "utf8").catch(() => "");
      const harness = harnessOf(words.split("\0"));
      const folder = harness && (await readlink(`/proc/${id}/cwd`).catch(() => undefined));
      return harness && folder ? [{ harness, folder }] : [];
    }),
  );
  return found.flat();
}

async function macAgents(env: Environment): Promise<AgentProcess[]> {
  const run = async (program: string, ...args: string[]) => {
    const answer = await promisify(execFile)(program, args, { env: { ...env }, timeout: 5000 });
    return answer.stdout;
  };
  const list = await run("ps", "-axo", "pid=,args=").catch(() => "");
  const harnesses = new Map<string, string>();
  for (const line of list.split("\n")) {
    const [id = "", ...words] = line.trim().split(/\s+/);
    const harness = harnessOf(words);
    if (harness) harnesses.set(id, harness);
  }
  if (harnesses.size === 0) return [];
  // One line a fact: "p123" names the process, "n/Users/…" its folder.
  const ids = [...harnesses.keys()].join(",");
  const folders = await run("lsof", "-a", "-d", "cwd", "-Fpn", "-p", ids).catch(() => "");
  let harness: string | undefined;
  return folders.split("\n").flatMap((line) => {
    if (line.startsWith("p")) harness = harnesses.get(line.slice(1));
    return line.startsWith("n") && harness ? [{ harness, folder: line.slice(1) }] : [];
  });
}

/** The program itself, or a script that `node` or `bun` runs. */
function harnessOf([program = "", script = ""]: string[]): string | undefined {
  const nameOf = (path: string) => basename(path).replace(/\.(?:[cm]?js|exe)$/, "");
  return PROGRAMS.get(nameOf(program)) ?? PROGRAMS.get(nameOf(script));
}

/** When a process began, in the system's own words: ids are used again. */
export async function startOf(pid: number, platform: NodeJS.Platform): Promise<string | undefined> {
  if (platform === "linux") {
    const facts = await readFile(`/proc/${pid}/stat`, "utf8").catch(() => "");
    return facts.slice(facts.lastIndexOf(")") + 2).split(" ")[19];
  }
  return isRunning(pid) ? "running" : undefined;
}
