import { randomUUID } from "node:crypto";
import type { PayloadOf } from "@quillmere/schema/events/types.ts";
import { afterAll, beforeAll, expect, test } from "vitest";
import { captured, said, startTestBackend, type TestBackend } from "../test-backend.ts";

let home: TestBackend;

beforeAll(async () => {
  home = await startTestBackend();
});

afterAll(() => home.stop());

async function session(
  title: string,
  more: Partial<PayloadOf<"quillmere.session.created">> = {},
): Promise<string> {
  const sessionId = randomUUID();
  const created = { sessionId, title, ...more };
  const events = [captured(home.dana, "quillmere.session.created", created)];
  await home.backend.call("log.append", { events, from: "capture" }, home.dana);
  return sessionId;
}

async function titlesFor(query: string, who = home.dana): Promise<string[]> {
  const hits = await home.backend.call("search.universal", { query, limit: 2 }, who);
  return hits.map(({ title }) => title);
}

test("what a reader may not open takes no place among the matches, however much there is of it", async () => {
  const { backend, dana, lee } = home;
  await session("A walk to see the last zebra of the harbor zoo");
  for (let batch = 0; batch < 2; batch += 1) {
    const events = Array.from({ length: 200 }, () => randomUUID()).flatMap((sessionId) => [
      captured(dana, "quillmere.session.created", { sessionId, title: "Zebra" }),
      captured(dana, "quillmere.session.visibility_set", { sessionId, scope: "restricted" }),
    ]);
    await backend.call("log.append", { events, from: "capture" }, dana);
  }
  expect(await titlesFor("zebra")).toEqual(["Zebra", "Zebra"]);
  expect(await titlesFor("zebra", lee)).toEqual(["A walk to see the last zebra of the harbor zoo"]);
});

test("only what lists and pages show is found", async () => {
  const { backend, dana } = home;
  const sessionId = await session("Ferry times");
  await session("Look up the ferry", {
    parent: {
      sessionId,
      rootSessionId: sessionId,
      spawnToolUseId: "1",
      agentType: "Explore",
      harnessAgentId: "a1",
    },
  });
  const remembered = captured(dana, "quillmere.memory.remembered", {
    statement: "The ferry leaves at nine",
    sessionId,
  });
  const append = (event: typeof remembered) =>
    backend.call("log.append", { events: [event], from: "capture" }, dana);
  await append(remembered);
  expect((await titlesFor("ferry")).toSorted()).toEqual([
    "Ferry times",
    "The ferry leaves at nine",
  ]);
  const anchor = {
    type: "Fact",
    statement: "The ferry leaves at nine",
    citations: [remembered.id],
  };
  await append(captured(dana, "quillmere.memory.curated", { action: "deprecated", anchor }));
  expect(await titlesFor("ferry")).toEqual(["Ferry times"]);
});

test("a session is found by its name of now and by its conversation", async () => {
  const { backend, dana } = home;
  const sessionId = await session("Lighthouse keys");
  const events = [
    said(dana, sessionId, "Where does the keeper sleep?", "09:10", { role: "user" }),
    said(dana, sessionId, "Let me look at the staircase.", "09:11"),
    captured(dana, "quillmere.session.permission_resolved", {
      ...{ sessionId, requestId: "1", optionId: "answer" },
      answers: { "How deep is the water?": "Four fathoms" },
    }),
    said(dana, sessionId, "In the cottage.", "09:12"),
  ];
  for (const event of events) {
    await backend.call("log.append", { events: [event], from: "capture" }, dana);
  }
  await backend.call("sessions.rename", { sessionId, name: "Harbor lamp" }, dana);
  await backend.call("sessions.rename", { sessionId, name: "Night watch" }, dana);
  const found: Record<string, string[]> = {};
  for (const query of ["night wat", "keeper", "fathoms", "cottage", "harbor lamp"]) {
    found[query] = await titlesFor(query);
  }
  expect(found).toEqual({
    "night wat": ["Night watch"],
    keeper: ["Night watch"],
    fathoms: ["Night watch"],
    cottage: ["Night watch"],
    "harbor lamp": [],
  });
});
