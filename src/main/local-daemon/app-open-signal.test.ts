import { afterAll, beforeEach, expect, test } from "vitest";
import { TestDaemon } from "../cli/test-daemon.ts";
import { type AppOpenOptions, AppOpenSignal } from "./app-open-signal.ts";

const daemon = await TestDaemon.start();
daemon.answers.appOpen = () => null;
afterAll(() => daemon.stop());
beforeEach(() => {
  daemon.asked.length = 0;
});

function signal(more: Partial<AppOpenOptions> = {}): AppOpenSignal {
  return new AppOpenSignal({
    env: daemon.env,
    isLocal: () => true,
    hasWindow: () => true,
    idleSeconds: async () => 300,
    onBattery: async () => true,
    ...more,
  });
}

const failed = async () => {
  throw new Error("No such sensor.");
};

test.each([
  { more: {}, body: { idle: true, onBattery: true } },
  { more: { idleSeconds: async () => 299 }, body: { idle: false, onBattery: true } },
  { more: { onBattery: failed }, body: { idle: true, onBattery: false } },
  { more: { idleSeconds: failed }, body: { idle: false, onBattery: false } },
  { more: { isLocal: () => false }, body: undefined },
  { more: { hasWindow: () => false }, body: undefined },
])("the daemon hears $body", async ({ more, body }) => {
  expect(await signal(more).tell()).toBe(body !== undefined);
  expect(daemon.asked.splice(0).map((asked) => asked.body)).toEqual(body ? [body] : []);
});

test("it is told at once, and once for each start; a silent daemon is no failure", async () => {
  const open = signal();
  open.start();
  open.start();
  await expect.poll(() => daemon.asked.length).toBe(1);
  open.stop();
  expect(await signal({ env: { HOME: "/nowhere" } }).tell()).toBe(false);
});
