import { expect, test } from "vitest";
import { isProcedurePath, isStreamPath } from "./channels.ts";

test("only dotted names of procedures may cross the bridge", () => {
  expect(["issues.list", "a.b1.c"].every(isProcedurePath)).toBe(true);
  const refused = [
    "sessions",
    "a..b",
    ".a.b",
    "a.b.",
    "a.1b",
    "a.b_c",
    "a.b/c",
    `a.${"b".repeat(127)}`,
    3,
    null,
  ];
  expect(refused.filter(isProcedurePath)).toEqual([]);
});

test("a stream path is compared exactly", () => {
  expect(isStreamPath("/realtime/stream")).toBe(true);
  expect(isStreamPath("/realtime/stream/")).toBe(false);
});
