import { setTimeout as sleep } from "node:timers/promises";
import { afterEach, expect, test, vi } from "vitest";
import { freeMemoryAtRest } from "./free-memory.ts";

afterEach(() => {
  vi.useRealTimers();
});

test("what a busy time leaves is freed at rest, though nothing more happens", async () => {
  vi.useFakeTimers({ toFake: ["setInterval"] });
  freeMemoryAtRest();
  const left = new WeakRef({ words: "of an import" });
  await sleep(0); // until then nothing that was looked at is collected
  const workedUntil = performance.now() + 100;
  while (performance.now() < workedUntil);
  vi.advanceTimersByTime(30_000);
  expect(left.deref()).toBeDefined();
  const looksAgain = () => {
    vi.advanceTimersByTime(30_000);
    expect(left.deref() === undefined).toBe(true); // a failure would hold what it names
  };
  await vi.waitFor(looksAgain, { timeout: 60_000, interval: 500 });
});
