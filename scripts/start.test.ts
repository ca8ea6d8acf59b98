import { execFileSync } from "node:child_process";
import {
  cpSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { removeTestFolder } from "@quillmere/computer/test-folder.ts";
import { readRunningCopy } from "@quillmere/daemon/running-copy.ts";
import { environmentFor } from "@quillmere/desktop-host/test-environment.ts";
import { expect, test, vi } from "vitest";
import { appFolders, buildApp, isAppBuilt } from "./build.ts";

test("a build that a test starts has the fast React, as every other one", async () => {
  await buildApp();
  const assets = path.join(import.meta.dirname, "../dist/renderer/assets");
  const scripts = readdirSync(assets).filter((name) => name.endsWith(".js"));
  const code = scripts.map((name) => readFileSync(path.join(assets, name), "utf8")).join();
  expect(code.includes("Minified React error")).toBe(true);
});

test("no letter of a built script doubles the memory that the script takes", async () => {
  await buildApp();
  // Other builds in `dist` may be old.
  const scripts = appFolders.flatMap((folder) =>
    readdirSync(folder, { recursive: true, encoding: "utf8" })
      .filter((name) => name.endsWith(".js"))
      .map((name) => path.join(folder, name)),
  );
  const isWide = (file: string) => /[\u0100-\uffff]/.test(readFileSync(file, "utf8"));
  expect(scripts.length).toBeGreaterThan(100);
  expect(scripts.filter(isWide)).toEqual([]);
});

test("a test that has changed needs no new build", async () => {
  await buildApp();
  const now = new Date();
  utimesSync(path.join(import.meta.dirname, "../src/main/main.test.ts"), now, now);
  expect(isAppBuilt()).toBe(true);
});

test("the app that a start builds runs, and finds its pages and its command-line tool", () => {
  const home = mkdtempSync(path.join(tmpdir(), "qm-start-"));
  const start = path.join(import.meta.dirname, "start.ts");
  const env = environmentFor(home);
  try {
    const output = execFileSync(process.execPath, [start, "--smoke"], { env, encoding: "utf8" });
    expect(output).toMatch(/^smoke: ok \(.*cli=script quillmere /m);
  } finally {
    removeTestFolder(home);
  }
});

test("the app runs from a folder with umlauts, also where the locale has none", () => {
  const home = mkdtempSync(path.join(tmpdir(), "qm-start-"));
  const folder = path.join(home, "Übung");
  symlinkSync(path.dirname(import.meta.dirname), folder, "junction");
  const asNamed = ["--preserve-symlinks", "--preserve-symlinks-main"];
  const env = { ...environmentFor(home), LANG: "C" };
  try {
    const args = [...asNamed, path.join(folder, "dist/main/main.js"), "--smoke"];
    expect(execFileSync(process.execPath, args, { env, encoding: "utf8" })).toMatch(/^smoke: ok/m);
  } finally {
    removeTestFolder(home);
  }
});

test("the daemon of a build goes on as the next one, be it at rest or still starting", async () => {
  await buildApp();
  const HOME = mkdtempSync(path.join(tmpdir(), "qm-build-"));
  const env = { PATH: process.env.PATH, HOME };
  const place = path.join(HOME, "dist/tool/bin");
  const built = path.join(import.meta.dirname, "../dist/tool/bin");
  for (const folder of [place, `${place}2`, `${place}3`])
    cpSync(built, folder, { recursive: true });
  // The first one misses its files while it starts.
  const gone = `
    import { renameSync } from "node:fs";
    const place = ${JSON.stringify(place)};
    renameSync(place, place + "1");
    renameSync(place + "2", place);
    throw new Error("gone");
  `;
  writeFileSync(path.join(place, "jobs.js"), gone);
  const local = (verb: string) =>
    execFileSync(process.execPath, [path.join(place, "quillmere.js"), "local", verb], { env });
  const nextAfter = (last?: number) =>
    vi.waitUntil(() => [readRunningCopy(env)?.pid].find((pid) => pid !== last), 60_000);
  try {
    local("start");
    const first = await nextAfter();
    await expect.poll(() => existsSync(`${place}1`)).toBe(true);
    const second = await nextAfter(first);
    renameSync(place, `${place}2`);
    renameSync(`${place}3`, place);
    await nextAfter(second);
  } finally {
    local("stop");
    removeTestFolder(HOME);
  }
});
