import { execFileSync } from "node:child_process";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { CliInstaller } from "./cli-installer.ts";
import { cliInstallStatus, type InstallFacts, installCli } from "./install-cli.ts";
import { TestHome } from "./test-home.ts";

let home: TestHome;
let bin: string;
let facts: InstallFacts;

beforeEach(() => {
  home = new TestHome();
  bin = join(home.path, ".quillmere/bin/quillmere");
  const bundled = join(home.path, "app/quillmere-linux-x64");
  put(bundled, release("1.9.0"));
  facts = { bundled, env: home.env, shell: "/bin/bash", platform: "linux" };
  return () => home.remove();
});

function put(file: string, text: string): void {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
  chmodSync(file, 0o755);
}

/** Without "#!" at its top a script counts as a program, and the system runs it all the same. */
function release(version: string, more = ""): string {
  return `case "$1" in --version) echo "quillmere ${version}${more}";; *) echo "The background copy runs ${version} now.";; esac\n`;
}

const SHOWN = "~/.quillmere/bin/quillmere";

test("the command is put where nothing was, with the way to upgrade it", async () => {
  expect(await cliInstallStatus(facts)).toEqual({
    state: "missing",
    path: SHOWN,
    bundledVersion: "1.9.0",
  });
  expect(await installCli(facts, { ifInstalled: true })).toMatchObject({ action: "absent" });
  expect(existsSync(dirname(bin))).toBe(false);

  expect(await installCli(facts)).toEqual({
    ok: true,
    action: "installed",
    bin,
    version: "1.9.0",
    lines: [`Installed quillmere 1.9.0 at ${SHOWN}.`],
  });
  expect(readdirSync(dirname(bin)).sort()).toEqual(["install-method.json", "quillmere"]);
  expect(JSON.parse(readFileSync(join(dirname(bin), "install-method.json"), "utf8"))).toEqual({
    v: 1,
    method: "script",
    upgrade: expect.stringContaining("install"),
  });
  expect(await cliInstallStatus(facts)).toMatchObject({ version: "1.9.0", newerInApp: false });
});

test.each([
  {
    there: release("1.8.20"),
    status: { version: "1.8.20", newerInApp: true, ours: true },
    outcome: {
      action: "upgraded",
      version: "1.9.0",
      lines: [
        "Upgrading quillmere 1.8.20 to 1.9.0.",
        `Upgraded to quillmere 1.9.0 at ${SHOWN}.`,
        "The background copy runs 1.9.0 now.",
      ],
    },
  },
  {
    there: "exit 1",
    status: { version: null, newerInApp: true, ours: true },
    outcome: { action: "upgraded", lines: [`Upgraded to quillmere 1.9.0 at ${SHOWN}.`, {}] },
  },
  {
    there: release("1.9.0"),
    status: { newerInApp: false, ours: true },
    outcome: { action: "current", lines: [`quillmere 1.9.0 is installed at ${SHOWN}.`] },
  },
  {
    there: release("2.0.0"),
    status: { newerInApp: false, ours: true },
    outcome: {
      action: "kept-newer",
      version: "2.0.0",
      lines: [`Kept quillmere 2.0.0 at ${SHOWN}: it is newer than this app's 1.9.0.`],
    },
  },
  {
    there: release("1.0.0", " (source checkout)"),
    status: { version: "1.0.0", newerInApp: false, ours: false },
    outcome: {
      action: "kept-other",
      version: "1.0.0",
      lines: [`Left ${SHOWN} as it is: it runs a source checkout.`],
    },
  },
  {
    there: `#!/bin/sh\n${release("1.0.0")}`,
    status: { version: null, newerInApp: false, ours: false },
    outcome: {
      action: "kept-other",
      lines: [`Left ${SHOWN} as it is: it is not a copy this app installed.`],
    },
  },
])("over another copy: $outcome.action", async ({ there, status, outcome }) => {
  put(bin, there);
  expect(await cliInstallStatus(facts)).toMatchObject(status);
  const lines = outcome.lines.map((line) => (typeof line === "string" ? line : expect.anything()));
  expect(await installCli(facts, { ifInstalled: true })).toMatchObject({ ...outcome, lines });
  const isReplaced = outcome.action === "upgraded";
  expect(readFileSync(bin, "utf8")).toBe(isReplaced ? release("1.9.0") : there);
});

test("a link belongs to the person, also one that leads nowhere", async () => {
  mkdirSync(dirname(bin), { recursive: true });
  symlinkSync("/gone", bin);
  expect(await installCli(facts, { modifyPath: true })).toMatchObject({ action: "kept-other" });
  expect(existsSync(join(home.path, ".bashrc"))).toBe(false);
});

test("on Windows the old copy steps aside, and goes at a later install", async () => {
  const onWindows = (now: number) => installCli({ ...facts, platform: "win32", now: () => now });
  const old = (now: number) => `.quillmere.old.${process.pid}.${now}.exe`;
  put(`${bin}.exe`, release("1.0.0"));
  await onWindows(1);
  expect(readdirSync(dirname(bin))).toContain(old(1));
  put(`${bin}.exe`, release("1.1.0"));
  await onWindows(2);
  expect(readdirSync(dirname(bin)).sort()).toEqual([
    old(2),
    "install-method.json",
    "quillmere.exe",
  ]);
});

test.each([
  { bundled: undefined, message: /does not carry the command-line tool\. Install it with / },
  { bundled: "/bin/false", message: /does not run on this machine\.$/ },
])("an app without a working copy says so: $bundled", async ({ bundled, message }) => {
  const without = { ...facts, bundled };
  expect(await cliInstallStatus(without)).toMatchObject({ state: "unavailable" });
  expect(await installCli(without)).toMatchObject({ message: expect.stringMatching(message) });
});

test("a copy that cannot be put in place leaves nothing behind", async () => {
  put(join(home.path, "taken"), "");
  home.env.QUILLMERE_INSTALL_DIR = join(home.path, "taken/bin");
  expect(await installCli(facts)).toMatchObject({
    message: expect.stringMatching(
      /^Could not install the quillmere command at ~\/taken\/bin\/quillmere: E/,
    ),
  });
});

test("the first launch installs and tells; later ones only keep the command up to date", async () => {
  const installer = new CliInstaller(() => facts);
  const [first, again] = await Promise.all([
    installer.launch({ firstLaunch: true }),
    installer.installForSettings(),
  ]);
  expect(first).toMatchObject({
    done: true,
    notice: {
      tone: "ok",
      text: "The quillmere command is installed. Open a new terminal to use it.",
    },
  });
  expect(again).toMatchObject({ ok: true, view: { version: "1.9.0" } });
  const startUp = readFileSync(join(home.path, ".bashrc"), "utf8");
  expect(startUp.match(/export PATH/g)).toHaveLength(1);

  execFileSync("rm", [bin]);
  const later = await installer.launch({ firstLaunch: false });
  expect(later).toMatchObject({ done: true, notice: undefined, outcome: { action: "absent" } });

  facts.bundled = "/bin/false";
  expect(await installer.launch({ firstLaunch: true })).toMatchObject({
    done: false,
    notice: {
      tone: "failed",
      text: "The app's copy of the command-line tool does not run on this machine. To try again, choose Install quillmere command in the Quillmere menu.",
    },
  });
});
