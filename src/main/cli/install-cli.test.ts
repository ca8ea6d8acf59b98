import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { CliInstaller } from "./cli-installer.ts";
import { cliInstallStatus, type InstallFacts, installCli } from "./install-cli.ts";
import { TestHome } from "./test-home.ts";
import { makeRelease } from "./test-release.ts";

const isWindows = process.platform === "win32";

let home: TestHome;
let bin: string;
let bundled: string;
let facts: InstallFacts;

beforeEach(() => {
  home = new TestHome();
  // With PowerShell the tests would change the PATH of whoever runs them.
  if (isWindows) home.env.PATH = "";
  bin = join(home.path, ".quillmere/bin", isWindows ? "quillmere.exe" : "quillmere");
  bundled = join(home.path, "app/bundled.exe");
  makeRelease(bundled, release("1.9.0"));
  const platform = isWindows ? "win32" : "linux";
  facts = { bundled, env: home.env, shell: "/bin/bash", platform };
  return () => home.remove();
});

function release(version: string, more = ""): string {
  const [answer, other] = [
    `quillmere ${version}${more}`,
    `The background copy runs ${version} now.`,
  ];
  return `console.log(process.argv[1] === "--version" ? "${answer}" : "${other}")`;
}

const SHOWN = isWindows ? "~\\.quillmere\\bin\\quillmere.exe" : "~/.quillmere/bin/quillmere";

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
  expect(readdirSync(dirname(bin)).sort()).toEqual(["install-method.json", basename(bin)]);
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
    there: "process.exit(1)",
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
    there: "#!/bin/sh\necho quillmere 1.0.0\n",
    status: { version: null, newerInApp: false, ours: false },
    outcome: {
      action: "kept-other",
      lines: [`Left ${SHOWN} as it is: it is not a copy this app installed.`],
    },
  },
])("over another copy: $outcome.action", async ({ there, status, outcome }) => {
  mkdirSync(dirname(bin), { recursive: true });
  if (there.startsWith("#!")) writeFileSync(bin, there);
  else makeRelease(bin, there);
  const before = readFileSync(bin);
  expect(await cliInstallStatus(facts)).toMatchObject(status);
  const lines = outcome.lines.map((line) => (typeof line === "string" ? line : expect.anything()));
  expect(await installCli(facts, { ifInstalled: true })).toMatchObject({ ...outcome, lines });
  const isReplaced = outcome.action === "upgraded";
  expect(readFileSync(bin).equals(isReplaced ? readFileSync(bundled) : before)).toBe(true);
});

test("a link belongs to the person, also one that leads nowhere", async () => {
  mkdirSync(dirname(bin), { recursive: true });
  symlinkSync("/gone", bin, "junction");
  expect(await installCli(facts, { modifyPath: true })).toMatchObject({ action: "kept-other" });
  expect(existsSync(join(home.path, ".bashrc"))).toBe(false);
});

test("on Windows the old copy steps aside, and goes at a later install", async () => {
  const onWindows = (now: number) => installCli({ ...facts, platform: "win32", now: () => now });
  const old = (now: number) => `.quillmere.old.${process.pid}.${now}.exe`;
  const exe = join(dirname(bin), "quillmere.exe");
  makeRelease(exe, release("1.0.0"));
  await onWindows(1);
  expect(readdirSync(dirname(bin))).toContain(old(1));
  makeRelease(exe, release("1.1.0"));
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
  writeFileSync(join(home.path, "taken"), "");
  home.env.QUILLMERE_INSTALL_DIR = join(home.path, "taken/bin");
  expect(await installCli(facts)).toMatchObject({
    message: expect.stringMatching(
      /^Could not install the quillmere command at ~.taken.bin.quillmere(?:\.exe)?: E/,
    ),
  });
});

test("the first launch installs and tells; later ones only keep the command up to date", async () => {
  const installer = new CliInstaller(() => facts);
  const [first, again] = await Promise.all([
    installer.launch({ firstLaunch: true }),
    installer.installForSettings(),
  ]);
  const text = "The quillmere command is installed. Open a new terminal to use it.";
  const notice = isWindows ? { tone: "attention" } : { tone: "ok", text };
  expect(first).toMatchObject({ done: true, notice });
  expect(again).toMatchObject({ ok: true, view: { version: "1.9.0" } });
  if (!isWindows) {
    const startUp = readFileSync(join(home.path, ".bashrc"), "utf8");
    expect(startUp.match(/export PATH/g)).toHaveLength(1);
  }

  rmSync(bin);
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
