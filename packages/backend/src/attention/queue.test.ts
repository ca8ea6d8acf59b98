import { randomUUID } from "node:crypto";
import { type AttentionPresence, AttentionQueue } from "@quillmere/schema/attention.ts";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { Admission } from "../backend.ts";
import { captured, said, startTestBackend, type TestBackend } from "../test-backend.ts";

let home: TestBackend;
/** By workspace: what teammates' computers tell. */
const told = new Map<string, AttentionPresence[]>();

beforeEach(async () => {
  home = await startTestBackend({ teammates: ({ workspaceId }) => told.get(workspaceId) ?? [] });
});

afterEach(() => home.stop());

/** A live session that changed one file of the repository, in a checkout of its own. */
async function editing(who: Admission, checkout: string, file: string, title = "Work") {
  const sessionId = randomUUID();
  const cwd = `/home/${checkout}`;
  const repository = "https://github.com/acme/app";
  const input = { file_path: `${cwd}/${file}`, old_string: "a", new_string: "b" };
  const events = [
    captured(who, "quillmere.session.created", { sessionId, title, agent: "claude-code", cwd }),
    captured(who, "quillmere.session.repository_observed", { sessionId, repository }),
    said(who, sessionId, "", "09:05", {
      blocks: [{ kind: "tool_use", toolUseId: "1", name: "Edit", input }],
    }),
  ];
  await home.backend.call("log.append", { events, from: "capture" }, who);
  await home.backend.call("capture.heartbeat", { host: "mini", alive: [sessionId], gone: [] }, who);
  return sessionId;
}

test("each session stands in the first section that fits it, whatever its texts hold", async () => {
  const { backend, clock, dana, lee } = home;
  const long = `<system-reminder>x</system-reminder>${"Long title ".repeat(200)}`;
  const mine = await editing(dana, "dana", "shared.ts", long);
  const theirs = await editing(lee, "lee", "shared.ts");
  const alone = await editing(lee, "lee", "other.ts");
  const done = await editing(dana, "dana", "done.ts");
  clock.now += 1000;
  await backend.call("capture.heartbeat", { host: "mini", alive: [], gone: [done] }, dana);
  const sectionsFor = async (scope: "mine" | "team") => {
    const queue = await backend.call("attention.queue", { scope, expandRunning: true }, dana);
    expect(AttentionQueue.parse(queue)).toEqual(queue);
    return Object.fromEntries(
      queue.sections.map(({ bucket, groups }) => [
        bucket,
        groups.flatMap(({ rows }) => rows.map(({ sessionId }) => sessionId)).sort(),
      ]),
    );
  };
  expect(await sectionsFor("team")).toEqual({
    needs_you: [],
    collision: [mine, theirs].sort(),
    ready_for_review: [done],
    running: [alone],
  });
  expect(await sectionsFor("mine")).toMatchObject({
    collision: [mine, theirs].sort(),
    running: [],
  });
});

/** The titles in each section of a queue. */
async function titles(): Promise<Record<string, (string | null)[]>> {
  const wanted = { scope: "team", expandRunning: true, windowHours: 1 } as const;
  const { sections } = await home.backend.call("attention.queue", wanted, home.dana);
  return Object.fromEntries(
    sections.map(({ bucket, groups }) => [
      bucket,
      groups.flatMap(({ rows }) => rows.map(({ title }) => title)).sort(),
    ]),
  );
}

test("only work that has finished and changed something is ready for review", async () => {
  const { backend, clock, dana } = home;
  clock.now += 24 * 60 * 60_000;
  const at = new Date(clock.now).toISOString();
  const work = async (title: string, isError: boolean, isTriedAgain = false) => {
    const sessionId = await editing(dana, "dana", `${title}.ts`, title);
    const content = "No such text";
    const result = { kind: "tool_result", toolUseId: "1", isError, content } as const;
    const input = { file_path: `/home/dana/${title}.ts`, old_string: "a", new_string: "b" };
    const again = { kind: "tool_use", toolUseId: "2", name: "Edit", input } as const;
    const blocks = isTriedAgain ? [again, result] : [result];
    const answer = { ...said(dana, sessionId, "", "09:06", { blocks }), occurredAt: at };
    await backend.call("log.append", { events: [answer], from: "capture" }, dana);
    return sessionId;
  };
  const done = await work("Done", false);
  const vain = await work("In vain", true);
  const again = await work("Again", true, true);
  await work("Asleep", false);
  const gone = [done, vain, again];
  await backend.call("capture.heartbeat", { host: "mini", alive: [], gone }, dana);
  const ready_for_review = ["Again", "Done"];
  expect(await titles()).toMatchObject({ ready_for_review, running: ["Asleep"] });
  clock.now += 10 * 60_000;
  await backend.sweep();
  expect(await titles()).toMatchObject({ ready_for_review, running: [] });
});

test("work that was left open for days is ready for review once it is closed", async () => {
  const { backend, clock, dana } = home;
  clock.now += 5 * 24 * 60 * 60_000;
  const sessionId = await editing(dana, "dana", "weekend.ts", "Weekend");
  expect(await titles()).toMatchObject({ ready_for_review: [], running: ["Weekend"] });
  await backend.call("capture.heartbeat", { host: "mini", alive: [], gone: [sessionId] }, dana);
  expect(await titles()).toMatchObject({ ready_for_review: ["Weekend"], running: [] });
});

test("a session that teammates' computers tell of too stands in the queue once", async () => {
  const { clock, dana, lee, workspace } = home;
  clock.now += 24 * 60 * 60_000;
  const sessionId = await editing(dana, "dana", "once.ts", "Known here");
  const row = (title: string, id: string) => ({
    sessionId: id,
    bucket: "running" as const,
    reason: null,
    status: "running" as const,
    title,
    harness: "codex",
    lastLine: null,
    files: { count: 0, sample: [] },
    startedAt: new Date(clock.now).toISOString(),
    lastEventAt: null,
    elapsedMs: 0,
    costUsd: null,
    goal: { kind: "none" as const, ref: null, title: null },
    repo: null,
    person: { id: lee.caller.principalId, name: "Lee", mine: false },
    permission: null,
    why: null,
    editing: [],
  });
  told.set(workspace.workspaceId, [
    {
      v: 1,
      at: new Date(clock.now).toISOString(),
      expiresAt: new Date(clock.now + 60_000).toISOString(),
      person: { id: lee.caller.principalId, name: "Lee" },
      sessions: [row("Told", sessionId), row("Lee's own", randomUUID())],
    },
  ]);
  expect(await titles()).toMatchObject({ running: ["Known here", "Lee's own"] });
});

test("a session whose agent has not spoken yet shows what it was asked", async () => {
  const { backend, clock, dana } = home;
  clock.now += 24 * 60 * 60_000;
  const sessionId = await editing(dana, "dana", "asked.ts");
  const prompt = said(dana, sessionId, "Count\nthe boats", "09:01", { role: "user" });
  await backend.call("log.append", { events: [prompt], from: "capture" }, dana);
  const wanted = { expandRunning: true, windowHours: 1 };
  const { sections } = await backend.call("attention.queue", wanted, dana);
  const rows = sections.flatMap(({ groups }) => groups.flatMap((group) => group.rows));
  expect(rows.find((row) => row.sessionId === sessionId)?.lastLine).toBe("Count the boats");
});
