import type { TeammateTail } from "@quillmere/schema/bridge/teammates.ts";
import { expect, test } from "vitest";
import { watchSource } from "./teammate-sources.ts";

const idAt = (place: number) => `01${String(place).padStart(24, "0")}`;
const event = (place: number) => ({ eventId: idAt(place), occurredAt: "t" });

const TYPES: Record<number, string> = { 0: "run_started", 148: "interrupted" };

/** 50 messages, then a run that tells a lot among them. */
const tail: TeammateTail = {
  messages: Array.from({ length: 50 }, (_, place) => ({
    ...event(place * 4),
    role: "assistant",
    text: String(place),
    actorPrincipalId: "p",
    messageId: `m${place}`,
  })),
  deliveries: [],
  runEvents: Array.from({ length: 149 }, (_, place) => ({
    ...event(place + Math.floor(place / 3) + 1),
    type: `quillmere.session.${TYPES[place] ?? "run_notice"}`,
    actorPrincipalId: "p",
    payload: { text: "…", placement: { cwd: "/srv/harbor" } },
  })),
  ended: { occurredAt: "2026-01-01T00:00:00.000Z", reason: null },
  cursor: "200",
  reach: { live: true },
  state: { kind: "working", words: "working", canSteer: true },
};

test("a joined session opens with what happened last, and goes back page by page", async () => {
  const folders: unknown[] = [];
  const source = watchSource({
    teammatesLive: { tail: async () => tail },
    handle: "h",
    heard: () => undefined,
    onState: (_, folder) => folders.push(folder),
    onShutOut: () => {},
  });
  const newest = await source.readPage?.({});
  expect(newest?.inputs).toHaveLength(80);
  expect(newest?.inputs.filter(({ kind }) => kind === "message")).toHaveLength(20);
  expect(newest?.inputs.slice(-2).map(({ kind }) => kind)).toEqual(["interrupted", "ended"]);
  expect(folders).toEqual(["/srv/harbor"]);
  expect(newest).toMatchObject({ cursor: "200", live: true, olderCursor: "120" });

  const sizes = [];
  for (let before = newest?.olderCursor; before; ) {
    const page = await source.readPage?.({ before });
    sizes.push(page?.inputs.length);
    before = page?.olderCursor;
  }
  expect(sizes).toEqual([80, 40]);
  expect(await source.readPage?.({ before: "x" })).toEqual({ inputs: [], reset: false });
});
