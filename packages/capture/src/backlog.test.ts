import { expect, test, vi } from "vitest";
import { Backlog } from "./backlog.ts";
import { Readings } from "./readings.ts";
import type { Source } from "./source.ts";

function source(path: string): Source {
  const open = () => Promise.reject(new Error("Nobody opens it."));
  return { harness: "codex", key: path, path, changedAt: 0, stamp: "1", open };
}

test("a listing is read however soon it follows the one before", async () => {
  const { signal } = new AbortController();
  for (let moments = 0; moments < 8; moments += 1) {
    const read: string[] = [];
    const follow = async ({ key }: Source) => {
      read.push(key);
      return "done" as const;
    };
    const readings = new Readings({ follow, log: () => undefined, now: () => 0, signal });
    const backlog = new Backlog(readings, signal);
    backlog.add([]);
    for (let moment = 0; moment < moments; moment += 1) await undefined;
    backlog.add([source("session")]);
    await vi.waitFor(() => expect(read, `after ${moments} moments`).toEqual(["session"]));
  }
});
