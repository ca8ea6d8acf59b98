import { randomUUID } from "node:crypto";
import { statSync } from "node:fs";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { captured, startTestBackend, type TestBackend } from "../test-backend.ts";

const runtimeId = "rt_danasmachine1";

let home: TestBackend;

beforeAll(async () => {
  home = await startTestBackend();
  const machine = {
    workspaceId: home.workspace.workspaceId,
    runtimeId,
    name: "mini",
    host: "mini.local",
    platform: "linux",
    repositories: ["acme/app"],
    harnesses: [{ id: "codex", installed: true, signedIn: true }],
    accepting: true,
  };
  await home.backend.call("runtimes.register", machine, home.dana);
});

afterAll(() => home.stop());

test("a machine that polls is online at once, and the store writes it down now and then", async () => {
  const { backend, clock, dana, file } = home;
  const began = clock.now;
  const writtenBytes = () => statSync(`${file}-wal`).size;
  const before = writtenBytes();
  while (clock.now < began + 9 * 60_000) {
    clock.now += 20_000;
    await backend.call("runtimes.poll", { runtimeId, accepting: true, runs: [] }, dana);
    const [machine] = await backend.call("runtimes.mine", undefined, dana);
    expect(machine?.lastSeenAt).toBe(new Date(clock.now).toISOString());
  }
  expect(writtenBytes()).toBe(before);
  clock.now += 60_000;
  await backend.call("runtimes.poll", { runtimeId, accepting: true, runs: [] }, dana);
  expect(writtenBytes()).toBeGreaterThan(before);
});

test("a machine that waits hears at once of a run for it, and of nothing else", async () => {
  const { backend, dana } = home;
  const poll = () => backend.call("runtimes.poll", { runtimeId, accepting: true, runs: [] }, dana);
  const { cursor } = await poll();
  const answered = vi.fn();
  const after = String(cursor);
  const waits = backend.call("runtimes.await", { runtimeId, after }, dana).then(answered);
  const created = { sessionId: randomUUID(), title: "Other work" };
  const events = [captured(dana, "quillmere.session.created", created)];
  await backend.call("log.append", { events, from: "capture" }, dana);
  expect(answered).not.toHaveBeenCalled();
  const run = {
    prompt: "Write the docs",
    harness: "codex",
    target: { kind: "runtime", runtimeId },
    repository: { fullName: "acme/app" },
    idempotencyKey: "first",
  } as const;
  await backend.call("sessions.dispatch", run, dana);
  await waits;
  expect((await poll()).requests).toHaveLength(1);
  // It came before the machine waits again.
  await backend.call("runtimes.await", { runtimeId, after }, dana);
});
