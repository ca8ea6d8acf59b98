import { existsSync, renameSync } from "node:fs";
import { readDeviceConfig } from "@quillmere/api-client/local-device.ts";
import type { EnablePlan, EnableProgress } from "@quillmere/schema/bridge/repositories.ts";
import { afterAll, expect, test, vi } from "vitest";
import { TestHome } from "../cli/test-home.ts";
import { MadeTool, refuses } from "../cli/test-tool.ts";
import { type EnableOptions, enableRepositories } from "./enable-repositories.ts";
import { enabledRepositories } from "./enabled-repositories.ts";
import { removeRepository } from "./remove-repository.ts";

const home = new TestHome();
const tool = new MadeTool(home.env);
const harbor = home.repository("harbor");
const tides = home.repository("tides");
const atlas = home.repository("atlas");

afterAll(() => {
  tool.remove();
  home.remove();
});

type Entry = EnablePlan["repositories"][number];
const entry = (path: string, more: Partial<Entry> = {}): Entry => ({ path, share: null, ...more });
const plan = (repositories: Entry[], more: Partial<EnablePlan> = {}): EnablePlan => ({
  repositories,
  subscription: null,
  history: undefined,
  move: undefined,
  ...more,
});

/** Runs a plan with the made tool; tells what the windows would hear. */
async function enable(wanted: EnablePlan, options: Partial<EnableOptions> = {}) {
  const lines: string[] = [];
  const progress: EnableProgress[] = [];
  const result = await enableRepositories(tool.command, wanted, {
    env: home.env,
    onLine: (line) => lines.push(line),
    onProgress: (step) => progress.push(step),
    ...options,
  });
  return { result, lines, progress, runs: tool.takeRuns() };
}

test("the real tool turns a repository on and off again", async () => {
  const lines: string[] = [];
  const wanted = plan([entry(harbor, { share: "no" })], { subscription: "no", history: true });
  const options = { env: home.env, onLine: (line: string) => lines.push(line) };
  const result = await enableRepositories(home.tool, wanted, options);
  expect({ result, lines }).toEqual({
    result: { ok: true, enabled: [harbor] },
    lines: expect.arrayContaining(["harbor:", "The Local daemon is answering."]),
  });
  expect(readDeviceConfig(home.env)).toBeDefined();
  expect(enabledRepositories(home.env)).toEqual([
    { path: harbor, name: "harbor", repository: null, isShared: false },
  ]);

  // Windows lets nobody move a folder in which git looks at this moment.
  await vi.waitFor(() => renameSync(harbor, `${harbor}-moved`));
  expect(enabledRepositories(home.env)).toMatchObject([{ path: harbor, isMissing: true }]);
  renameSync(`${harbor}-moved`, harbor);

  expect(await removeRepository(home.tool, `${harbor}/`, home.env)).toEqual({
    ok: false,
    message: "That repository is not on this computer's list.",
  });
  expect(await removeRepository(home.tool, harbor, home.env)).toEqual({ ok: true });
  expect(enabledRepositories(home.env)).toEqual([]);
  expect(existsSync(harbor)).toBe(true);
});

test.each([
  {
    wanted: plan([entry(harbor, { share: "yes" }), entry(tides, { workspace: "personal" })], {
      subscription: "no",
      move: true,
    }),
    runs: [
      [harbor, "enable --local --move --via desktop --share yes --subscription no"],
      [tides, "enable --local --move --via desktop --workspace personal"],
    ],
  },
  {
    wanted: plan([entry(harbor, { share: "yes", workspace: "org_a" })], {
      subscription: "yes",
      backend: "hosted",
    }),
    runs: [[harbor, "enable --hosted --workspace org_a"]],
  },
  {
    wanted: plan([], { subscription: "yes" }),
    runs: [[home.path, "enable --local --no-folder --subscription yes"]],
  },
  { wanted: plan([], { subscription: "yes", backend: "hosted" }), runs: [] },
  { wanted: plan([]), runs: [] },
])("a plan becomes commands ($#)", async ({ wanted, runs }) => {
  tool.answer({ enable: "" });
  const done = await enable(wanted);
  expect(done.result.ok).toBe(true);
  expect(done.runs.map(([cwd, ...args]) => [cwd, args.join(" ")])).toEqual(runs);
});

test("the second repository fails: the first stays on, the third is not tried", async () => {
  tool.answer({
    enable: `if (process.cwd() === ${JSON.stringify(tides)}) {
      console.log("✗ Hooks could not be written.\\nBye");
      process.exitCode = 1;
    }`,
  });
  const { result, progress, runs } = await enable(
    plan([harbor, tides, atlas].map((p) => entry(p))),
  );
  const message = "Setup stopped: Hooks could not be written.";
  expect(result).toEqual({
    ok: false,
    message: `tides: ${message}`,
    enabled: [harbor],
    failed: tides,
  });
  expect(progress).toEqual([
    { path: harbor, phase: "enabling" },
    { path: harbor, phase: "enabled" },
    { path: tides, phase: "enabling" },
    { path: tides, phase: "failed", message },
  ]);
  expect(runs).toHaveLength(2);
});

test.each([
  { imports: "console.log('Reading\\nSent 4 sessions.')", imported: { imported: 4 } },
  { imports: "console.log('Nothing new.')", imported: { imported: 0 } },
  {
    imports: refuses("Could not reach Quillmere."),
    imported: { imported: 0, message: "Setup stopped: Could not reach Quillmere." },
  },
])("earlier sessions are counted: $imports", async ({ imports, imported }) => {
  tool.answer({ enable: "", import: imports });
  const done = await enable(plan([entry(harbor)], { backend: "hosted", history: true }));
  expect(done.result).toEqual({ ok: true, enabled: [harbor] });
  expect(done.progress.slice(1)).toEqual([
    { path: harbor, phase: "enabled" },
    { path: harbor, phase: "importing" },
    { path: harbor, phase: "imported", ...imported },
  ]);
  expect(done.runs[1]?.join(" ")).toBe(
    `${harbor} import --here --since 30d --no-summarize --yes --wait`,
  );
});

test("a command that takes too long is stopped with a sentence of its own", async () => {
  tool.answer({ enable: "setTimeout(() => {}, 60_000)" });
  const { result } = await enable(plan([entry(harbor)]), { timeoutMs: 100 });
  expect(result).toMatchObject({
    message:
      "harbor: Turning on saving in harbor took too long, so it was stopped. Nothing was lost. Try again.",
  });
});
