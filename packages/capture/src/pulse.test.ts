import { expect, test, vi } from "vitest";
import { Pulse } from "./pulse.ts";

test("work goes on while there is some, rests after it, and begins again when it is woken", async () => {
  const troubles: unknown[] = [];
  const left = ["one", "two", "three"];
  const done: string[] = [];
  const pulse: Pulse = new Pulse({
    pauseMs: 1,
    signal: new AbortController().signal,
    onTrouble: (error) => troubles.push(error),
    async work() {
      const next = left.shift();
      done.push(next ?? "nothing");
      if (next === "two") throw new Error("Try again.");
      return next !== undefined;
    },
  });
  pulse.wake();
  await pulse.settled();
  expect(done).toEqual(["one", "two", "three", "nothing"]);
  expect(troubles).toHaveLength(1);
  left.push("four");
  pulse.wake();
  await vi.waitFor(() => expect(done.slice(4)).toEqual(["four", "nothing"]));
});

test.each([0, 1, 2, 3, 4])("it hears who wakes it %i moments after its work", async (moments) => {
  let rounds = 0;
  const wakeLater = async () => {
    for (let moment = 0; moment < moments; moment += 1) await undefined;
    pulse.wake();
  };
  const pulse: Pulse = new Pulse({
    pauseMs: 1,
    signal: new AbortController().signal,
    onTrouble: () => undefined,
    async work() {
      rounds += 1;
      if (rounds === 1) void wakeLater();
      return false;
    },
  });
  pulse.wake();
  await vi.waitFor(() => expect(rounds).toBe(2));
});
