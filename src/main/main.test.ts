import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { eventually, PATIENCE_MS } from "@quillmere/desktop-host/test-wait.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { nothingIsLeft, TestApp } from "./test-app/test-app.ts";

vi.setConfig({ testTimeout: 3 * PATIENCE_MS, hookTimeout: 3 * PATIENCE_MS });

let home: string;
const apps: TestApp[] = [];
beforeEach(() => {
  home = mkdtempSync("/tmp/qm-app-");
});
afterEach(async () => {
  for (const app of apps.splice(0)) app.process.kill("SIGKILL");
  await nothingIsLeft(home);
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

function start({ args, env }: { args?: string[]; env?: Record<string, string> } = {}): TestApp {
  const app = new TestApp({ PATH: process.env.PATH, HOME: home, ...env }, args);
  apps.push(app);
  return app;
}

test("a smoke run tells how the app stands, and ends", async () => {
  const app = start({ args: ["--smoke"] });
  expect(await app.ended()).toBe(0);
  expect(app.output).toMatch(/^smoke: ok \(backend=hosted, .*\)$/m);
});

test("a capture run leaves a picture of the window", async () => {
  const app = start({ env: { QUILLMERE_DESKTOP_CAPTURE: `${home}/window.png` } });
  expect(await app.ended()).toBe(0);
  const picture = readFileSync(`${home}/window.png`);
  expect([picture.readUInt32BE(16), picture.readUInt32BE(20)]).toEqual([1280, 800]);
});

test("a link given to a second launch opens in the running app, which then quits cleanly", async () => {
  const app = start();
  const heard = () => app.inPage("() => globalThis.heard");
  await eventually(() =>
    app.inPage(
      "() => { quillmere.navigation.onNavigate((route) => { globalThis.heard = route; }); }",
    ),
  );
  expect(await start({ args: ["quillmere://session/abc"] }).ended()).toBe(0);
  await eventually(async () => expect(await heard()).toEqual({ kind: "session", id: "abc" }));
  app.process.kill("SIGTERM");
  expect(await app.ended()).toBe(0);
  await nothingIsLeft(home);
});
