import { execFileSync } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";

/** The running processes whose command line holds the text, such as a profile folder. */
export function processesWith(text: string): number[] {
  return others([...processTexts("cmdline")], (command) =>
    command.replaceAll("\0", " ").includes(text),
  );
}

/** All that runs for the person with this home folder: the app, its browser, its programs. */
export function processesOf(home: string): number[] {
  const own = [processesNaming(`HOME=${home}\0`), processesWith(`--user-data-dir=${home}`)];
  return [...new Set(own.flat())];
}

/** All whose environment or command line holds the text. */
export function processesNaming(text: string): number[] {
  const all = [...processTexts("environ"), ...processTexts("cmdline")];
  return [...new Set(others(all, (each) => each.includes(text)))];
}

function others(all: [number, string][], matches: (text: string) => boolean): number[] {
  return all.filter(([pid, text]) => pid !== process.pid && matches(text)).map(([pid]) => pid);
}

/** The arguments or the environment of each process, with a zero byte after each of them. */
export function processTexts(file: "cmdline" | "environ"): Map<number, string> {
  if (process.platform === "darwin") return macProcessTexts(file);
  const pids = readdirSync("/proc").map(Number).filter(Boolean);
  return new Map(pids.map((pid) => [pid, read(pid, file)]));
}

/** Here the arguments stand before the environment, and spaces part them. */
function macProcessTexts(file: "cmdline" | "environ"): Map<number, string> {
  const options = file === "environ" ? "-axwwE" : "-axww";
  const list = execFileSync("ps", [options, "-o", "pid=,command="], {
    encoding: "utf8",
    maxBuffer: 100 * 1024 * 1024,
  });
  return new Map(
    list.split("\n").map((line) => {
      const [pid, ...words] = line.trim().split(" ");
      return [Number(pid), `${words.join("\0")}\0`];
    }),
  );
}

/** Answers whether any of them still ran. */
export function endProcesses(pids: number[]): boolean {
  return pids.filter(end).length > 0;
}

function end(pid: number): boolean {
  try {
    return process.kill(pid, "SIGKILL");
  } catch {
    return false; // it has ended meanwhile, with the program that started it
  }
}

/** In milliseconds, with that of the programs that they started and that have ended. */
export function processorMs(pids: number[]): number {
  const TICK_MS = 10;
  const ticks = pids.flatMap((pid) => {
    // The name in brackets may hold spaces. These four are the 14th to the 17th field.
    const fields = read(pid, "stat")
      .replace(/^.*\) /s, "")
      .split(" ");
    return fields.slice(11, 15).map(Number);
  });
  return ticks.reduce((sum, each) => sum + each, 0) * TICK_MS;
}

/** How often their threads began to run again after a wait. */
export function wakeUps(pids: number[]): number {
  const counts = pids.flatMap((pid) =>
    threadsOf(pid).map((thread) =>
      Number(
        /^voluntary_ctxt_switches:\s+(\d+)/m.exec(read(pid, `task/${thread}/status`))?.[1] ?? 0,
      ),
    ),
  );
  return counts.reduce((sum, each) => sum + each, 0);
}

/**
 * What they share is counted once. The files that they run from are left out: how much of them is in
 * memory depends on what else runs here.
 */
export function memoryMb(pids: number[]): number {
  const shares = pids.map((pid) =>
    Number(/^Pss_Anon: +(\d+)/m.exec(read(pid, "smaps_rollup"))?.[1] ?? 0),
  );
  return shares.reduce((sum, each) => sum + each, 0) / 1024;
}

/** The browser that uses a profile folder; not one of its helper processes. */
export function browserOf(profile: string): number {
  const [pid] = processesWith(`--remote-debugging-pipe --user-data-dir=${profile}`);
  if (!pid) throw new Error(`No browser uses ${profile}.`);
  return pid;
}

function threadsOf(pid: number): string[] {
  try {
    return readdirSync(`/proc/${pid}/task`);
  } catch {
    return []; // it has ended meanwhile
  }
}

function read(pid: number, file: string): string {
  try {
    return readFileSync(`/proc/${pid}/${file}`, "utf8");
  } catch {
    return ""; // it has ended meanwhile
  }
}
