import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";

test("the app that a start builds runs, and finds its pages and its command-line tool", () => {
  const home = mkdtempSync("/tmp/qm-start-");
  const start = path.join(import.meta.dirname, "start.ts");
  const env = { PATH: process.env.PATH, HOME: home };
  try {
    const output = execFileSync(process.execPath, [start, "--smoke"], { env, encoding: "utf8" });
    expect(output).toMatch(/^smoke: ok \(.*cli=script quillmere /m);
  } finally {
    rmSync(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
  }
});
