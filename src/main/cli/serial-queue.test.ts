import { expect, test } from "vitest";
import { serialQueue } from "./serial-queue.ts";

test("tasks run one after the other, and a failed one stops no other", async () => {
  const queue = serialQueue();
  const steps: string[] = [];
  const task = (name: string, fails: boolean) => async () => {
    steps.push(`${name} begins`);
    await new Promise(setImmediate);
    steps.push(`${name} ends`);
    if (fails) throw new Error(name);
    return name;
  };
  const [first, second] = await Promise.allSettled([
    queue(task("a", true)),
    queue(task("b", false)),
  ]);
  expect(steps).toEqual(["a begins", "a ends", "b begins", "b ends"]);
  expect(first.status).toBe("rejected");
  expect(second).toMatchObject({ value: "b" });
});
