import { readdirSync, readFileSync } from "node:fs";

/** The running processes whose command line holds the text, such as a profile folder. */
export function processesWith(text: string): number[] {
  return readdirSync("/proc")
    .map(Number)
    .filter((pid) => pid > 0 && pid !== process.pid && commandLine(pid).includes(text));
}

/** The browser that uses a profile folder; not one of its helper processes. */
export function browserOf(profile: string): number {
  const [pid] = processesWith(`--remote-debugging-pipe --user-data-dir=${profile}`);
  if (!pid) throw new Error(`No browser uses ${profile}.`);
  return pid;
}

/** The arguments, with a space between them. */
function commandLine(pid: number): string {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, "utf8").replaceAll("\0", " ");
  } catch {
    return ""; // it has ended meanwhile
  }
}
