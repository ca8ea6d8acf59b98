import { randomUUID } from "node:crypto";
import { AttentionQueue } from "@quillmere/schema/attention.ts";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Admission } from "../backend.ts";
import { captured, said, startTestBackend, type TestBackend } from "../test-backend.ts";

let home: TestBackend;

beforeAll(async () => {
  home = await startTestBackend();
});

afterAll(() => home.stop());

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
