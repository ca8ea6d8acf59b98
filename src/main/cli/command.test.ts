import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, expect, test } from "vitest";
import { type AppFacts, bundledCliPath, cliCommand, localCli } from "./command.ts";

const folder = mkdtempSync(path.join(tmpdir(), "qm-cli-"));
const at = (name: string) => path.join(folder, name);
const facts: AppFacts = {
  platform: "linux",
  arch: "x64",
  version: "1.2.3",
  packaged: true,
  argv: [],
  executable: "/usr/bin/node",
  appFolder: at("app"),
  resourcesFolder: at("resources"),
};
const env = { HOME: folder, QUILLMERE_RUN_AS_SCRIPT: "1" };

afterEach(() => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }));

function files(...names: string[]): void {
  for (const name of names) {
    mkdirSync(path.dirname(at(name)), { recursive: true });
    writeFileSync(at(name), "");
  }
}

const BINARY = "resources/cli/quillmere-linux-x64";
const OLDER = "resources/cli/index.js";
const BUILT = "cli/dist/index.js";

test.each([
  { there: ["my.mjs", BINARY], override: "my.mjs", runs: "my.mjs", kind: "script" },
  { there: ["my-tool", BINARY], override: "my-tool", runs: "my-tool", kind: "binary" },
  { there: [BINARY, OLDER, BUILT], override: "gone", runs: BINARY, kind: "binary" },
  { there: [BINARY], on: { platform: "win32" } as const, runs: undefined },
  {
    there: ["resources/cli/quillmere-windows-x64.exe"],
    on: { platform: "win32", arch: "arm64" } as const,
    runs: "resources/cli/quillmere-windows-x64.exe",
    kind: "binary",
  },
  { there: [OLDER, BUILT], runs: OLDER, kind: "script" },
  { there: [BINARY, OLDER, BUILT], on: { packaged: false }, runs: BUILT, kind: "script" },
  { there: [], runs: undefined },
])("of $there the app runs $runs", ({ there, override, on, runs, kind }) => {
  files(...there);
  const set = { ...env, QUILLMERE_CLI_PATH: override && at(override) };
  const found = cliCommand({ ...facts, ...on }, set);
  expect(found?.kind).toBe(kind);
  const program = found?.kind === "script" ? found.args[0] : found?.command;
  expect(program).toBe(runs && at(runs));
  expect(found?.env.QUILLMERE_RUN_AS_SCRIPT).toBe(kind === "script" ? "1" : undefined);
});

test("only a release binary can be installed, and a missing one has no substitute", () => {
  files(BINARY, "my.mjs");
  const withOverride = (name: string) =>
    bundledCliPath(facts, { ...env, QUILLMERE_CLI_PATH: at(name) });
  expect(withOverride("my.mjs")).toBe(at(BINARY));
  expect(withOverride("gone")).toBeUndefined();
});

test("one-shot commands prefer the installed copy, which stays when the app moves", () => {
  files(BINARY);
  expect(localCli(facts, env)?.command).toBe(at(BINARY));
  files(".quillmere/bin/quillmere");
  expect(localCli(facts, env)?.command).toBe(at(".quillmere/bin/quillmere"));
});
