import { execFileSync, execSync, spawn } from "node:child_process";
import { once } from "node:events";
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { removeTestFolder } from "@quillmere/computer/test-folder.ts";
import { afterEach, beforeEach, expect, test } from "vitest";
import { preparedParts, removePrepared, swapArguments } from "./swap-later.ts";

const AT_LOG_ON = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\RunOnce";

const ENDS_AFTER_A_MOVE = `
const fs = require("node:fs");
const { renameSync } = fs;
fs.renameSync = (...names) => {
  renameSync(...names);
  process.exit();
};`;

const onWindows = test.skipIf(process.platform !== "win32");

let around: string;
beforeEach(() => {
  around = mkdtempSync(path.join(tmpdir(), "qm swap-"));
});
afterEach(() => removeTestFolder(around));

onWindows(
  "when the computer ends amid a swap, the next log-on brings the old build back",
  async () => {
    const folder = path.join(around, "Quill mere");
    const { previous } = preparedParts(path.join(around, ".new"));
    mkdirSync(folder);
    writeFileSync(path.join(folder, "build"), "old");
    mkdirSync(path.dirname(previous));
    const ending = path.join(around, "ending.cjs");
    writeFileSync(ending, ENDS_AFTER_A_MOVE);
    const swap = swapArguments(folder, path.dirname(previous), []);
    execFileSync(process.execPath, ["--require", ending, ...swap]);
    expect(existsSync(folder)).toBe(false);
    const noted = String(execFileSync("reg.exe", ["query", AT_LOG_ON, "/v", "Quillmere"]));
    execSync(/REG_SZ\s+cmd \/c (.*)\r/.exec(noted)?.[1] ?? "");
    expect(readFileSync(path.join(folder, "build"), "utf8")).toBe("old");
    execFileSync("reg.exe", ["delete", AT_LOG_ON, "/v", "Quillmere", "/f"]);
  },
);

onWindows("a build that is just being installed stays whole until that is done", async () => {
  const { next, node } = preparedParts(around);
  mkdirSync(next);
  copyFileSync(process.execPath, node);
  const swapping = spawn(node, ["--eval", "process.stdin.resume()"]);
  await once(swapping, "spawn");
  const removed = removePrepared(around);
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(existsSync(next)).toBe(true);
  swapping.kill();
  await removed;
  expect(existsSync(around)).toBe(false);
});
