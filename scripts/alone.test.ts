import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { expect, test, vi } from "vitest";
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

test.runIf(process.platform === "win32")(
  "a lock that is just given back is waited for",
  async () => {
    const making = vi.spyOn(fs, "writeFileSync").mockImplementationOnce(() => {
      throw Object.assign(new Error("operation not permitted"), { code: "EPERM" });
    });
    syncBuiltinESMExports();
    try {
      expect(await alone(() => "done")).toBe("done");
    } finally {
      making.mockRestore();
      syncBuiltinESMExports();
    }
  },
);
