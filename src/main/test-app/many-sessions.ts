/*
 * Fills a test home with made-up agent sessions and returns the running app once it counts them
 * all. The app is set up and its repository enabled first; then the session files are written, and
 * the app is asked for its count until it has caught up. The caller must call `close` when done.
 */
import { randomUUID } from "node:crypto";
import { utimesSync, writeFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { eventually } from "@quillmere/desktop-host/test-wait.ts";
import { TestHome } from "../cli/test-home.ts";
import { at } from "../desktop.ts";
import { TestApp } from "./test-app.ts";

/**
 * Runs inside the page, so it is kept as text. It follows the cursor until there is none: 450
 * sessions in full pages of 200 take three queries.
 */
const COUNT_SESSIONS = `async () => {
  let [count, cursor] = [0, null];
  do {
    const page = (await quillmere.api.query("sessions.list", { limit: 200, cursor })).data;
    count += page.sessions.length;
    cursor = page.nextCursor;
  } while (cursor);
  return count;
}`;

/**
 * For measures: the built app, as people run it, with so many sessions in Local and its window open.
 */
export async function openWithSessions(
  count: number,
  { env = {}, program = "test-app" }: { env?: NodeJS.ProcessEnv; program?: string } = {},
): Promise<{ home: TestHome; env: NodeJS.ProcessEnv; app: TestApp; close: () => Promise<void> }> {
  const home = new TestHome();
  // Later entries win, so a caller's `env` cannot replace the home's own variables or the tool's
  // path.
  const surroundings = {
    ...env,
    ...home.env,
    QUILLMERE_CLI_PATH: at("dist/tool/bin/quillmere.js"),
  };
  const app = new TestApp(surroundings, [], program);
  const harbor = home.repository("harbor");
  const repositories = [{ path: harbor, share: null }];
  const plan = JSON.stringify({ backend: "local", repositories, subscription: null });
  await app.inPage("() => quillmere.shell.setUpLocal()");
  await app.inPage(`() => quillmere.local.enableRepositories(${plan})`);
  for (let made = 0; made < count; made++) writeSession(home, harbor, made);
  // Has no step of its own: `saved` is the app's latest count. With a `count` of 0 it does not
  // wait at all.
  for (let saved = 0; saved < count; ) {
    await pause(1000);
    saved = Number(await eventually(() => app.inPage(COUNT_SESSIONS)));
  }
  return {
    home,
    env: surroundings,
    app,
    async close() {
      app.process.kill("SIGTERM");
      // The folder may go only after the app has ended, as it could still be using its files.
      await app.ended();
      home.remove();
    },
  };
}

/** A person asked something an hour ago, and an agent answered. */
function writeSession(home: TestHome, cwd: string, number: number, now = Date.now): void {
  const sessionId = randomUUID();
  const answeredAt = new Date(now() - 3_600_000);
  const timestamp = answeredAt.toISOString();
  // Both lines carry the same session id, which also names the file, but each has its own `uuid`.
  const lines = ["user", "assistant"].map((role) => {
    const message = { role, content: `The tide table of pier ${number} needs a second look.` };
    const ids = { uuid: randomUUID(), parentUuid: null, sessionId };
    return `${JSON.stringify({ type: role, ...ids, timestamp, cwd, message })}\n`;
  });
  const file = path.join(home.folder(".claude/projects/made"), `${sessionId}.jsonl`);
  writeFileSync(file, lines.join(""));
  // Capture looks again and again at what was written to a moment ago.
  utimesSync(file, answeredAt, answeredAt);
}
