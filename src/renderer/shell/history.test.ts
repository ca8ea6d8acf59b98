import type { Route } from "@quillmere/schema/places.ts";
import { expect, test } from "vitest";
import { back, canGoForward, currentRoute, newHistory, push, replace } from "./history.ts";

const session = (id: number): Route => ({ kind: "session", id: `s${id}` });
const upTo = (last: number) =>
  Array.from({ length: last }, (_, index) => session(index + 1)).reduce(push, newHistory());

test("a hundred places are kept, the oldest go", () => {
  const history = upTo(100);
  expect([history.entries.length, history.index]).toEqual([100, 99]);
  expect([history.entries[0], currentRoute(history)]).toEqual([session(1), session(100)]);
});

test("a step from the past forgets what lay ahead, a tidied address does not", () => {
  const past = back(back(upTo(3)));
  expect(push(past, session(9)).entries).toEqual([{ kind: "home" }, session(1), session(9)]);
  expect(canGoForward(replace(past, session(9)))).toBe(true);
  expect(push(past, session(1))).toBe(past);
});
