import { randomUUID } from "node:crypto";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Admission } from "../backend.ts";
import { captured, startTestBackend, type TestBackend } from "../test-backend.ts";

let home: TestBackend;

beforeAll(async () => {
  home = await startTestBackend();
});

afterAll(() => home.stop());

const EMPTY_WEEK = { memoriesUsed: 0, sessionsHelped: 0, fromTeammates: 0, teammates: [] };

/** Memory gives pieces of these people to a session of `reader`; the clock's day is a Wednesday. */
function given(reader: Admission, sessionId: string | undefined, from: string[], daysAgo = 0) {
  const items = from.map((id) => ({ id: randomUUID(), kind: "memory", score: 1, from: id }));
  const to = { id: reader.caller.principalId, kind: "human" as const };
  const surface = sessionId ? ("session_start" as const) : ("brief" as const);
  const facts = { to, surface, engine: "v1", candidates: from.length, items };
  const payload = { ...facts, ...(sessionId && { sessionId }) };
  return captured(reader, "quillmere.context.delivered", payload, "08:00", daysAgo);
}

test("a week counts what its reader's agents were given since Monday, and by whom", async () => {
  const { backend, dana, lee, clock } = home;
  const [danaId, leeId] = [dana.caller.principalId, lee.caller.principalId];
  const [first, second, old] = [randomUUID(), randomUUID(), randomUUID()];
  const [waiting, refused, runtimeId] = [randomUUID(), randomUUID(), "rt_danasmachine1"];
  const began = (sessionId: string, daysAgo: number, who = dana) =>
    captured(who, "quillmere.session.created", { sessionId, title: "Work" }, "08:00", daysAgo);
  const requested = (sessionId: string) =>
    captured(dana, "quillmere.session.run_requested", {
      sessionId,
      requestId: sessionId,
      runtimeId,
      harness: "claude-code",
      repository: { fullName: "acme/app" },
      prompt: "Work",
    });
  const declined = captured(dana, "quillmere.session.run_declined", {
    sessionId: refused,
    requestId: refused,
    runtimeId,
    reason: "no_checkout",
    detail: "There is no checkout.",
  });
  const events = [
    ...[began(waiting, 0), requested(waiting), began(refused, 0), requested(refused), declined],
    ...[began(first, 0), began(second, 1), began(old, 4), began(randomUUID(), 0, lee)],
    ...[given(dana, first, [leeId, leeId, danaId]), given(dana, second, [leeId], 1)],
    ...[given(dana, old, [leeId], 4), given(dana, undefined, [leeId])],
    given(lee, first, [danaId]),
  ];
  await backend.call("log.append", { events, from: "capture" }, dana);
  expect(await backend.call("memory.recap", undefined, dana)).toEqual({
    memoriesUsed: 4,
    sessionsHelped: 2,
    fromTeammates: 3,
    teammates: [{ name: "Lee" }],
    sessionsSaved: 2,
  });

  const signedIn = { ...dana, caller: { ...dana.caller, principalId: randomUUID() } };
  const renamed = { ...signedIn, caller: { ...signedIn.caller, formerIds: [danaId] } };
  const asBefore = await backend.call("memory.recap", undefined, renamed);
  expect(asBefore).toMatchObject({ memoriesUsed: 4, fromTeammates: 3, sessionsSaved: 2 });

  clock.now += 7 * 24 * 3_600_000;
  const next = await backend.call("memory.recap", undefined, dana);
  expect(next).toEqual({ ...EMPTY_WEEK, sessionsSaved: 0 });
});
