import { spawn } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";
import { BROWSER_FOLDERS } from "@quillmere/desktop-host/test-environment.ts";
import { processTexts } from "@quillmere/desktop-host/test-processes.ts";
import { eventually, PATIENCE_MS } from "@quillmere/desktop-host/test-wait.ts";
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { buildApp } from "../../scripts/build.ts";
import { TestHome } from "./cli/test-home.ts";
import { at } from "./desktop.ts";
import { TestApp } from "./test-app/test-app.ts";

vi.setConfig({ testTimeout: 6 * PATIENCE_MS, hookTimeout: 3 * PATIENCE_MS });

/** It outlives the app. */
const DAEMON = "capture-tailer";

let home: TestHome;
const apps: TestApp[] = [];
beforeAll(buildApp);
beforeEach(() => {
  home = new TestHome();
});
afterEach(async () => {
  for (const app of apps.splice(0)) app.process.kill("SIGKILL");
  await eventually(() => expect(programs().filter((name) => name !== DAEMON)).toEqual([]));
  home.remove();
  expect(programs()).toEqual([]);
});

/** Starts the app, with the real command-line tool. */
function launch({ args, env }: { args?: string[]; env?: Record<string, string> } = {}): TestApp {
  const [tool = ""] = home.tool.args;
  const app = new TestApp({ ...home.env, QUILLMERE_CLI_PATH: tool, ...env }, args);
  apps.push(app);
  return app;
}

async function open(env?: Record<string, string>): Promise<TestApp> {
  const app = launch({ env });
  await eventually(() => app.inPage("() => quillmere.shell.getState()"));
  return app;
}

/** What runs for this person: "watch" and other verbs of our tool, or another program. */
const programs = () => processes().map(({ name }) => name);

function processes(): { pid: number; name: string }[] {
  const environments = processTexts("environ");
  return [...processTexts("cmdline")].flatMap(([pid, command]) => {
    if (!environments.get(pid)?.includes(`HOME=${home.path}\0`)) return [];
    const [program = "", ...args] = command.split("\0");
    // Node's own flags may stand before the script.
    const [script, verb] = args.slice(args.findIndex((arg) => !arg.startsWith("--")));
    return [{ pid, name: script === home.tool.args[0] && verb ? verb : program }];
  });
}

/** Waits until another daemon than this one answers. The tool takes long to start, so it is asked last. */
async function nextDaemon(last: number): Promise<number> {
  const isNext = ({ pid, name }: { pid: number; name: string }) => name === DAEMON && pid !== last;
  await eventually(() => expect(processes().some(isNext)).toBe(true));
  return eventually(() => {
    const pid = Number(/pid (\d+)/.exec(home.run(["local", "status"]))?.[1]);
    expect(pid).toBeGreaterThan(0);
    expect(pid).not.toBe(last);
    return pid;
  });
}

test("a smoke run tells how the app stands, and ends", async () => {
  const app = launch({ args: ["--smoke"] });
  expect(await app.ended()).toBe(0);
  expect(app.output).toMatch(/^smoke: ok \(backend=hosted, .*cli=script quillmere .*\)$/m);
});

test("a capture run leaves a picture of the window, and nothing else", async () => {
  const TMPDIR = `${home.path}/tmp`;
  mkdirSync(TMPDIR);
  const env = { QUILLMERE_DESKTOP_CAPTURE: `${home.path}/window.png`, TMPDIR, TEMP: TMPDIR };
  const app = launch({ env });
  expect(await app.ended()).toBe(0);
  expect(readdirSync(TMPDIR)).toEqual([]);
  const picture = readFileSync(`${home.path}/window.png`);
  expect([picture.readUInt32BE(16), picture.readUInt32BE(20)]).toEqual([1280, 800]);
});

test("a link given to a second launch opens in the running app; once killed, that leaves no program behind", async () => {
  const app = await open();
  await app.inPage(
    "() => { quillmere.navigation.onNavigate((to) => { globalThis.heard = to; }); }",
  );
  const second = launch({ args: ["quillmere://session/abc"] });
  expect(await second.ended()).toBe(0);
  expect(second.output).toBe("Quillmere runs already, and takes it from here.\n");
  const opened = { kind: "session", id: "abc" };
  await eventually(async () => expect(await app.inPage("() => heard")).toEqual(opened));

  await eventually(() => expect(programs()).toContain("runtime"));
  app.process.kill("SIGKILL");
  await eventually(() => expect(programs()).toEqual([]));
});

test("a new person's computer saves two repositories, and goes on through crashes until the app quits", async () => {
  const [harbor, tides] = [home.repository("harbor"), home.repository("tides")];
  const dialogs = `${home.path}/dialogs.json`;
  writeFileSync(dialogs, JSON.stringify([{ folders: [tides] }]));
  const app = await open({ QUILLMERE_DIALOGS: dialogs });

  expect(await app.inPage("() => quillmere.shell.setUpLocal()")).toEqual({ ok: true });
  const plan = {
    backend: "local",
    repositories: [{ path: harbor, share: null }],
    subscription: null,
  };
  const enable = `() => quillmere.local.enableRepositories(${JSON.stringify(plan)})`;
  expect(await app.inPage(enable)).toEqual({ ok: true, enabled: [harbor] });
  expect(await app.inPage("() => quillmerePrefs.addRepo()", "preferences")).toMatchObject({
    repos: [tides],
  });

  const saved = [home.session(harbor, "Draw the map"), home.session(tides, "Read the tables")];
  const list = "() => quillmere.api.query('sessions.list', { limit: 10 })";
  await eventually(async () => {
    const answer = JSON.stringify(await app.inPage(list));
    for (const { sessionId } of saved) expect(answer).toContain(sessionId);
  });

  const first = await nextDaemon(0);
  process.kill(first, "SIGKILL");
  const second = await nextDaemon(first);
  home.run(["local", "stop"]);
  await nextDaemon(second);
  await eventually(async () => {
    const state = await app.inPage("() => quillmere.shell.getState()");
    expect(state).toMatchObject({ backend: "local", localDaemon: "up" });
  });

  app.quit();
  expect(await app.ended()).toBe(0);
  await eventually(() => expect(programs()).toEqual([DAEMON]));
});

/** A tool whose every command talks without end; the file "said" tells that it has begun. */
const TALKER = `import { writeFileSync } from "node:fs";
let lines = 0;
setInterval(() => {
  console.log("still here");
  lines += 1;
  if (lines === 20) writeFileSync(process.env.HOME + "/said", "");
}, 5);`;

test("an app whose log nobody reads any more goes on, and quits", async () => {
  const tool = `${home.path}/talker.mjs`;
  writeFileSync(tool, TALKER);
  const app = spawn(process.execPath, [at("dist/main/main.js")], {
    env: { ...BROWSER_FOLDERS, ...home.env, QUILLMERE_CLI_PATH: tool },
    stdio: ["ignore", "pipe", "pipe"],
  });
  app.stdout.destroy();
  app.stderr.destroy();
  try {
    await eventually(() => expect(existsSync(`${home.path}/said`)).toBe(true));
    if (process.platform === "win32") {
      // No signal asks a program to end there, and whatever a killed one was just starting stays half made.
      await pause(2_000);
      return;
    }
    app.kill("SIGTERM");
    await eventually(() => expect([app.exitCode, app.signalCode]).toEqual([0, null]));
  } finally {
    app.kill("SIGKILL");
  }
});
