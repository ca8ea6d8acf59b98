import { expect, test } from "vitest";
import { alone } from "./alone.mjs";

test("what two starts prepare at one moment happens one after the other", async () => {
  const order: string[] = [];
  const prepare = (name: string) =>
    alone(async () => {
      order.push(name);
      await new Promise((resolve) => setTimeout(resolve, 20));
      order.push(name);
    });
  await Promise.all([prepare("first"), prepare("second")]);
  expect(order).toEqual(["first", "first", "second", "second"]);
});
