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

test("a session is found by the last answer of every turn, and by the files that it changed", async () => {
  const { backend, dana } = home;
  const sessionId = await session("Sails");
  const edit = { file_path: "/home/dana/boat/src/mainSail.ts", old_string: "a", new_string: "b" };
  const events = [
    said(dana, sessionId, "Where are the sails?", "09:10", { role: "user" }),
    said(dana, sessionId, "I look into the attic.", "09:11"),
    said(dana, sessionId, "They hang in the boathouse.", "09:12"),
    said(dana, sessionId, "Mend the big one.", "09:13", { role: "user" }),
    said(dana, sessionId, "", "09:14", {
      blocks: [{ kind: "tool_use", toolUseId: "1", name: "Edit", input: edit }],
    }),
    captured(dana, "quillmere.session.files_changed", {
      ...{ sessionId, root: "/home/dana/boat", span: "turn", turnId: "1" },
      ...{ baseTree: "a".repeat(40), headTree: "b".repeat(40) },
      ...{ startedAt: "2026-11-04T09:13:00.000Z", endedAt: "2026-11-04T09:15:00.000Z" },
      files: [{ path: "/home/dana/boat/rigging.lock", status: "added", added: 1, removed: 0 }],
    }),
    said(dana, sessionId, "It is mended.", "09:15"),
  ];
  await backend.call("log.append", { events, from: "capture" }, dana);
  for (const query of ["boathouse", "mended", "mainSail.ts", "rigging.lock"]) {
    expect(await titlesFor(query), query).toEqual(["Sails"]);
  }
  expect(await titlesFor("attic")).toEqual([]);
});

test.each([
  { title: "更新港口潮汐表", inTitle: "潮汐", text: "灯塔的灯坏了", inText: "的灯", not: "汐潮" },
  {
    title: "港の潮見表を直す",
    inTitle: "潮見",
    text: "とうだいの明かり",
    inText: "だいの",
    not: "見潮",
  },
  { title: "แก้ตารางน้ำขึ้นน้ำลง", inTitle: "ตาราง", text: "ประภาคารเสีย", inText: "คาร", not: "รางตา" },
])(
  "words of $title are found wherever they stand",
  async ({ title, inTitle, text, inText, not }) => {
    const { backend, dana } = home;
    const sessionId = await session(title);
    const events = [said(dana, sessionId, text, "09:10", { role: "user" })];
    await backend.call("log.append", { events, from: "capture" }, dana);
    expect(await titlesFor(inTitle)).toEqual([title]);
    expect(await titlesFor(inText)).toEqual([title]);
    expect(await titlesFor(not)).toEqual([]);
  },
);
