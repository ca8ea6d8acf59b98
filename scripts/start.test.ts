import { execFileSync } from "node:child_process";
import { cpSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { readRunningCopy } from "@quillmere/daemon/running-copy.ts";
import { expect, test } from "vitest";
import { buildApp } from "./build.ts";

test("a build that a test starts has the fast React, as every other one", async () => {
  await buildApp();
  const assets = path.join(import.meta.dirname, "../dist/renderer/assets");
  const scripts = readdirSync(assets).filter((name) => name.endsWith(".js"));
  const code = scripts.map((name) => readFileSync(path.join(assets, name), "utf8")).join();
  expect(code.includes("Minified React error")).toBe(true);
});

test("the app that a start builds runs, and finds its pages and its command-line tool", () => {
  const home = mkdtempSync(path.join(tmpdir(), "qm-start-"));
  const start = path.join(import.meta.dirname, "start.ts");
  const env = { PATH: process.env.PATH, HOME: home, TMPDIR: home };
  try {
    const output = execFileSync(process.execPath, [start, "--smoke"], { env, encoding: "utf8" });
    expect(output).toMatch(/^smoke: ok \(.*cli=script quillmere /m);
  } finally {
    rmSync(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
  }
});

test("the daemon of a build goes on as the next one that takes its place", async () => {
  await buildApp();
  const HOME = mkdtempSync(path.join(tmpdir(), "qm-build-"));
  const env = { PATH: process.env.PATH, HOME };
  const [place, newer] = [path.join(HOME, "dist/tool/bin"), path.join(HOME, "newer")];
  const built = path.join(import.meta.dirname, "../dist/tool/bin");
  for (const folder of [place, newer]) cpSync(built, folder, { recursive: true });
  const local = (verb: string) =>
    execFileSync(process.execPath, [path.join(place, "quillmere.js"), "local", verb], { env });
  try {
    local("start");
    const older = readRunningCopy(env)?.pid;
    renameSync(place, path.join(HOME, "older"));
    renameSync(newer, place);
    const isNext = (pid?: number) => pid !== undefined && pid !== older;
    await expect.poll(() => readRunningCopy(env)?.pid).toSatisfy(isNext);
  } finally {
    local("stop");
    rmSync(HOME, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
  }
});
