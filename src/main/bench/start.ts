import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import path from "node:path";
import { DevTools } from "@quillmere/desktop-host/devtools.ts";
import { findBrowser } from "@quillmere/desktop-host/find-browser.ts";
import { processesWith } from "@quillmere/desktop-host/test-processes.ts";

export const name = "start to the first painted window";
export const goal = 1.1;

const { env, platform } = process;
const root = path.join(import.meta.dirname, "../../..");
const compileCache = path.join(root, "node_modules/.cache/compile");

/** An empty window of the same browser, with a new profile too. */
export async function yardstick(): Promise<void> {
  const profile = mkdtempSync("/tmp/qm-bench-");
  const flags = ["--headless=new", "--remote-debugging-pipe", `--user-data-dir=${profile}`];
  if (process.getuid?.() === 0) flags.push("--no-sandbox");
  const browser = spawn(findBrowser(env, platform) ?? "chromium", [...flags, "about:blank"], {
    stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
  });
  const [, , , toBrowser, fromBrowser] = browser.stdio;
  if (!toBrowser || !("write" in toBrowser) || !fromBrowser || !("read" in fromBrowser)) {
    throw new Error("The browser has no pipes.");
  }
  await firstFrame(new DevTools(toBrowser, fromBrowser));
  endAt(profile);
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

/** The built app, as `npm start` runs it, but that it tells of its first frame. */
export async function subject(): Promise<void> {
  const home = mkdtempSync("/tmp/qm-bench-");
  const app = spawn(
    process.execPath,
    ["--enable-source-maps", path.join(root, "dist/main/test-app.js")],
    {
      env: { PATH: env.PATH, HOME: home, NODE_COMPILE_CACHE: compileCache },
      stdio: ["ignore", "ignore", "ignore", "ipc"],
    },
  );
  await once(app, "message");
  app.kill("SIGKILL");
  endAt(home);
}

/** At once, so that the next round has the computer for itself. */
function endAt(folder: string): void {
  for (const pid of processesWith(folder)) process.kill(pid, "SIGKILL");
  setTimeout(() => void rm(folder, { recursive: true, force: true, maxRetries: 5 }), 500);
}
