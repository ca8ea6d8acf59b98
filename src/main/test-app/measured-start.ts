import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { removeAtExit } from "@quillmere/computer/test-folder.ts";
import { DevTools } from "@quillmere/desktop-host/browser/devtools.ts";
import { findBrowser } from "@quillmere/desktop-host/find-browser.ts";
import { NODE_FLAGS } from "@quillmere/desktop-host/node-flags.ts";
import {
  endProcesses,
  processesOf,
  processesWith,
} from "@quillmere/desktop-host/test-processes.ts";

const root = path.join(import.meta.dirname, "../../..");
/** What an app without a screen says right before it starts its browser. */
const FIRST_WORDS = "the windows stay hidden";

/** An empty window of the app's browser, with a new profile. Settles once it is painted. */
export async function openEmptyWindow(
  { env, platform, getuid }: NodeJS.Process,
  screen?: NodeJS.ProcessEnv,
) {
  const profile = newFolder();
  const flags = ["--remote-debugging-pipe", `--user-data-dir=${profile}`, "--no-first-run"];
  if (!screen) flags.push("--headless=new");
  if (getuid?.() === 0) flags.push("--no-sandbox");
  const browser = spawn(findBrowser(env, platform) ?? "chromium", [...flags, "about:blank"], {
    env: { ...env, ...screen, TMPDIR: profile },
    stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
  });
  const [, , , toBrowser, fromBrowser] = browser.stdio;
  if (!toBrowser || !("write" in toBrowser) || !fromBrowser || !("read" in fromBrowser)) {
    throw new Error("The browser has no pipes.");
  }
  await firstFrame(new DevTools(toBrowser, fromBrowser));
  return {
    processes: () => processesWith(profile),
    close: () => endProcesses(processesWith(profile)),
  };
}

async function firstFrame(devtools: DevTools): Promise<void> {
  const { targetInfos } = await devtools.browser.send("Target.getTargets");
  const page = targetInfos.find(({ type }) => type === "page");
  if (!page) return firstFrame(devtools);
  const { targetId } = page;
  const attach = { targetId, flatten: true };
  const { sessionId } = await devtools.browser.send("Target.attachToTarget", attach);
  await devtools.session(sessionId).send("Runtime.evaluate", {
    expression: "new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))",
    awaitPromise: true,
  });
}

/** People start an app that has run before: when it ended, Node kept its compiled code. */
export async function runOnce(process: NodeJS.Process, screen?: NodeJS.ProcessEnv): Promise<void> {
  const { app, hasPainted } = startBuiltApp(process, screen);
  await hasPainted;
  app.kill("SIGTERM");
  await once(app, "exit");
}

/** The built app of a new person, as `npm start` runs it, but that it tells of its first frame. */
export function startBuiltApp({ env, execPath }: NodeJS.Process, screen?: NodeJS.ProcessEnv) {
  const script = path.join(root, "dist/main/test-app.js");
  const { app, home } = start({ PATH: env.PATH, ...screen }, execPath, ...NODE_FLAGS, script);
  return {
    app,
    hasSpoken: firstWords(app),
    hasPainted: once(app, "message"),
    close() {
      app.kill("SIGKILL");
      endProcesses(processesWith(home));
    },
  };
}

/** What npm itself takes to start something. */
export async function runEmptyScript({ env }: NodeJS.Process): Promise<void> {
  const folder = newFolder();
  writeFileSync(path.join(folder, "package.json"), JSON.stringify({ scripts: { start: "true" } }));
  const npm = spawn("npm", ["start"], {
    cwd: folder,
    // As the project has it.
    env: { PATH: env.PATH, HOME: folder, npm_config_update_notifier: "false" },
    stdio: "ignore",
  });
  await once(npm, "exit");
}

export function startWithNpm({ env }: NodeJS.Process) {
  const { app, home } = start({ PATH: env.PATH }, "npm", "start");
  return { hasSpoken: firstWords(app), close: () => endProcesses(processesOf(home)) };
}

function start(env: NodeJS.ProcessEnv, program: string, ...args: string[]) {
  const home = newFolder();
  const compileCache = path.join(root, "node_modules/.cache/compile");
  const app = spawn(program, args, {
    cwd: root,
    env: { ...env, HOME: home, TMPDIR: home, NODE_COMPILE_CACHE: compileCache },
    stdio: ["ignore", "pipe", "ignore", "ipc"],
  });
  return { app, home };
}

async function firstWords({ stdout }: ChildProcess): Promise<void> {
  for await (const text of stdout ?? []) if (String(text).includes(FIRST_WORDS)) return;
}

function newFolder(): string {
  const folder = mkdtempSync(path.join(tmpdir(), "qm-bench-"));
  // Not before: the next round has the computer for itself.
  removeAtExit(folder);
  return folder;
}
