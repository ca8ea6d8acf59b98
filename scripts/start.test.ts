import { execFileSync } from "node:child_process";
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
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
