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
  if (process.platform === "win32") return windowsProcessTexts(file);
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

/** Where a process of Windows keeps the two: their length in bytes, and where they begin. */
const WINDOWS_PLACES = {
  cmdline: { size: [0x70, 2], text: 0x78 },
  environ: { size: [0x3f0, 8], text: 0x80 },
};

/** No program of Windows tells the environment of others, so it is read in their memory. */
const READ_WINDOWS = `
using System;
using System.Diagnostics;
using System.Runtime.InteropServices;

public static class ProcessTexts {
  [DllImport("kernel32")] static extern IntPtr OpenProcess(int access, bool inherits, int id);
  [DllImport("kernel32")] static extern bool CloseHandle(IntPtr handle);
  [DllImport("kernel32")] static extern bool ReadProcessMemory(
    IntPtr process, IntPtr from, [Out] byte[] to, IntPtr size, IntPtr read);
  [DllImport("ntdll")] static extern int NtQueryInformationProcess(
    IntPtr process, int kind, [Out] IntPtr[] facts, int size, IntPtr read);

  public static void Write(int size, int sizeBytes, int text) {
    foreach (var each in Process.GetProcesses()) {
      var process = OpenProcess(0x410, false, each.Id); // to ask it and to read
      var facts = new IntPtr[6];
      if (NtQueryInformationProcess(process, 0, facts, 48, IntPtr.Zero) == 0) {
        var parameters = (IntPtr)Number(process, facts[1] + 0x20, 8);
        var bytes = Read(process, (IntPtr)Number(process, parameters + text, 8),
          (int)Number(process, parameters + size, sizeBytes));
        Console.WriteLine(each.Id + " " + BitConverter.ToString(bytes).Replace("-", ""));
      }
      CloseHandle(process);
    }
  }

  static long Number(IntPtr process, IntPtr from, int size) {
    var bytes = new byte[8];
    Read(process, from, size).CopyTo(bytes, 0);
    return BitConverter.ToInt64(bytes, 0);
  }

  static byte[] Read(IntPtr process, IntPtr from, int size) {
    var bytes = new byte[size];
    ReadProcessMemory(process, from, bytes, (IntPtr)size, IntPtr.Zero);
    return bytes;
  }
}`;

function windowsProcessTexts(file: "cmdline" | "environ"): Map<number, string> {
  const { size, text } = WINDOWS_PLACES[file];
  const command = `Add-Type '${READ_WINDOWS}'; [ProcessTexts]::Write(${[...size, text]})`;
  const list = execFileSync(
    "powershell.exe",
    ["-NoProfile", "-NonInteractive", "-Command", command],
    {
      encoding: "utf8",
      maxBuffer: 100 * 1024 * 1024,
      windowsHide: true,
    },
  );
  return new Map(
    list
      .trim()
      .split("\r\n")
      .map((line) => {
        const [pid, bytes = ""] = line.split(" ");
        const told = Buffer.from(bytes, "hex").toString("utf16le");
        return [Number(pid), file === "environ" ? told : `${argumentsIn(told).join("\0")}\0`];
      }),
  );
}

/** Quotes stand around an argument with spaces. */
function argumentsIn(command: string): string[] {
  return (command.match(/(?:"[^"]*"|[^\s"])+/g) ?? []).map((one) => one.replaceAll('"', ""));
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
