import { statSync } from "node:fs";
import { afterAll, beforeAll, expect, test } from "vitest";
import { startTestBackend, type TestBackend } from "../test-backend.ts";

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
    repositories: [],
    harnesses: [],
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
