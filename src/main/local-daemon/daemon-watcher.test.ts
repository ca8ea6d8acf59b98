import { mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import { createServer as createSocketServer, type Server } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { clientSocketPath } from "@quillmere/api-client/local-paths.ts";
import { afterAll, expect, test } from "vitest";
import { LocalDaemonWatcher } from "./daemon-watcher.ts";
import { daemonHealthy, socketAnswers } from "./probes.ts";

/** Checks every three seconds against a daemon in the state given, and notes when it was started. */
function watchFake() {
  const told: string[] = [];
  const daemon = { state: "gone" as "gone" | "stuck" | "healthy", watched: true };
  const startedAt: number[] = [];
  let now = 0;
  const watcher = new LocalDaemonWatcher({
    watching: () => daemon.watched,
    answers: async () => daemon.state !== "gone",
    healthy: async () => daemon.state === "healthy",
    start: () => void startedAt.push(now / 1000),
    onStatus: (status) => told.push(`is ${status}`),
    onStopped: () => told.push("stopped"),
    log: (line) => told.push(line),
    now: () => now,
  });
  async function run(seconds: number) {
    for (const end = now + seconds * 1000; now < end; now += 3000) await watcher.check();
  }
  const statuses = () => told.filter((line) => /^(is|stopped)/.test(line));
  return { daemon, startedAt, told, statuses, run };
}

test("a daemon that never comes up is started ever more rarely", async () => {
  const { startedAt, run, statuses, told } = watchFake();
  await run(180);
  expect(startedAt).toEqual([0, 6, 21, 51, 111, 171]);
  expect(statuses()).toEqual(["is down"]);
  expect(told).toContain("Local daemon is not answering; starting it (attempt 6)");
});

test("a daemon that dies is started at once, and its loss is told once", async () => {
  const { daemon, startedAt, run, statuses } = watchFake();
  daemon.state = "healthy";
  await run(30);
  daemon.state = "gone";
  await run(6);
  expect(startedAt).toEqual([30]);
  expect(statuses()).toEqual(["is up", "stopped", "is down"]);
});

test("a stuck daemon is restarted after three silent checks, once in twenty seconds", async () => {
  const { daemon, startedAt, run, told, statuses } = watchFake();
  daemon.state = "healthy";
  await run(3);
  daemon.state = "stuck";
  await run(6);
  expect(statuses()).toEqual(["is up"]);
  await run(30);
  expect(startedAt).toEqual([9, 30]);
  daemon.state = "gone"; // it gave way: the restart already under way must do
  await run(9);
  expect(startedAt).toEqual([9, 30]);
  daemon.state = "healthy";
  await run(3);
  expect(statuses()).toEqual(["is up", "stopped", "is down", "is up"]);
  expect(told).toContain("Local daemon answers again");
});

test("nothing is started while nobody watches, and watching again starts afresh", async () => {
  const { daemon, startedAt, run, statuses } = watchFake();
  await run(60);
  daemon.watched = false;
  await run(60);
  expect(startedAt).toEqual([0, 6, 21, 51]);
  daemon.watched = true;
  await run(9);
  expect(startedAt).toEqual([0, 6, 21, 51, 120, 126]);
  expect(statuses()).toEqual(["is down", "is null", "is down"]);
});

const folder = mkdtempSync(join(tmpdir(), "qm-daemon-"));
afterAll(() => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }));

test.each([
  { what: "nothing", answers: false, healthy: false },
  {
    what: "a socket that says nothing",
    server: createSocketServer(() => {}),
    answers: true,
    healthy: false,
  },
  { what: "a daemon that fails", server: respond(500), answers: true, healthy: false },
  { what: "a working daemon", server: respond(200), answers: true, healthy: true },
])("$what: connects $answers, is healthy $healthy", async ({ server, answers, healthy }) => {
  const socket = `${folder}/socket`;
  const path = clientSocketPath(socket);
  if (server) await new Promise<void>((resolve) => server.listen({ path }, resolve));
  expect(await socketAnswers(socket)).toBe(answers);
  expect(await daemonHealthy(socket, healthy ? 20_000 : 100)).toBe(healthy);
  server?.close();
});

function respond(status: number): Server {
  return createServer((request, response) => {
    response.writeHead(request.url === "/trpc/health.ping" ? status : 404).end("{}");
  });
}
