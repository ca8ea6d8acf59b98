import { rm } from "node:fs/promises";
import path from "node:path";

/** What lies in the folder of a build that is prepared for Windows. */
export function preparedParts(preparedFolder: string) {
  return {
    next: path.join(preparedFolder, "next"),
    previous: path.join(preparedFolder, "previous"),
    node: path.join(preparedFolder, "node.exe"),
  };
}

/**
 * Windows removes no program that runs. So this waits for a swap that an earlier quit has begun, which
 * never gets a build that is half removed.
 */
export async function removePrepared(preparedFolder: string): Promise<void> {
  const options = { recursive: true, force: true };
  await rm(preparedParts(preparedFolder).node, { ...options, maxRetries: 20 }); // 21 seconds
  await rm(preparedFolder, { ...options, maxRetries: 5 });
}

/**
 * For the copy of Node in the prepared folder: puts the prepared build in the place of the app's folder,
 * then runs what `start` says, whichever build is there. It may be empty.
 */
export function swapArguments(folder: string, preparedFolder: string, start: string[]): string[] {
  const { next, previous } = preparedParts(preparedFolder);
  const swap = { folder, next, previous, atLogOn: bringBack(folder, previous), start };
  return ["--eval", SWAP, JSON.stringify(swap)];
}

/** Does nothing where the folder is. Windows takes 260 characters, so the folder around stands here once. */
function bringBack(folder: string, previous: string): string {
  const around = path.dirname(folder);
  const name = path.basename(folder);
  const old = path.relative(around, previous);
  return `cmd /c cd /d "${around}" && if not exist "${name}" move "${old}" "${name}"`;
}

/**
 * Windows moves no folder that a program runs from, so this tries until the app has ended. When something
 * else holds the folder, the old build stays. Should the computer end between the two moves, the person's
 * next log-on brings the old build back.
 */
const SWAP = String.raw`
const { spawn, spawnSync } = require("node:child_process");
const { existsSync, renameSync } = require("node:fs");
const { folder, next, previous, atLogOn, start } = JSON.parse(process.argv[1]);
function moves(from, to, ms) {
  for (const end = Date.now() + ms; Date.now() < end; ) {
    try {
      renameSync(from, to);
      return true;
    } catch {
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 50);
    }
  }
  return false;
}
function changeLogOn(verb, ...value) {
  const key = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\RunOnce";
  const args = [verb, key, "/v", "Quillmere", ...value, "/f"];
  spawnSync("reg.exe", args, { stdio: "ignore", windowsHide: true });
}
changeLogOn("add", "/d", atLogOn);
if (moves(folder, previous, 10_000) && !moves(next, folder, 1_000)) moves(previous, folder, 60_000);
if (existsSync(folder)) changeLogOn("delete");
const [program, ...args] = start;
const options = { detached: true, stdio: "ignore", windowsHide: true };
if (program) spawn(program, args, options).unref();
`;
