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
