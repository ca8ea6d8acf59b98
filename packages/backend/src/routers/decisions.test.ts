import { randomUUID } from "node:crypto";
import { afterEach, beforeEach, expect, test } from "vitest";
import { captured, said, startTestBackend, type TestBackend } from "../test-backend.ts";

let home: TestBackend;

beforeEach(async () => {
  home = await startTestBackend();
});

afterEach(() => home.stop());

/** A session on an issue, with the decisions that a note found in it. */
async function concludedSession(entityId: string, ...decisions: string[]): Promise<string> {
  const { backend, dana } = home;
  const sessionId = randomUUID();
  const words = said(dana, sessionId, "Done.", "08:30");
  const created = { sessionId, title: "Work", agent: "claude-code" };
  const events = [captured(dana, "quillmere.session.created", created), words];
  await backend.call("log.append", { events, from: "capture" }, dana);
  await backend.call("items.linkSession", { entityId, sessionId }, dana);
  const claim = (text: string) => ({ text, citations: [words.id] });
  const distillate = {
    status: "ok" as const,
    outcome: claim("It is done."),
    decisions: decisions.map(claim),
    openQuestions: [],
    deadEnds: [],
  };
  const until = "2026-11-04T08:30:00.000Z";
  const read = { version: "summary@1", basisEventId: words.id, until };
  await backend.call("notes.write", { sessionId, distillate, update: null, ...read }, dana);
  return sessionId;
}

const invoke = (name: string, input: object, who = home.dana) =>
  home.backend.call("tools.invoke", { name, input }, who);

test("what was decided stands in the log of each issue that it reaches, page by page", async () => {
  const { backend, dana, lee } = home;
  const pier = await backend.call("items.create", { title: "Mend the pier" }, dana);
  const boat = await backend.call("items.create", { title: "Paint the boat" }, dana);
  const sessionId = await concludedSession(pier.entityId, "Use oak", "Keep the old bolts");
  await invoke("remember", { statement: `${boat.ref} stays red`, type: "Decision" });
  await invoke("remember", { statement: "Lunch is at noon", type: "Decision" });
  await invoke("remember", { statement: "The pier is wet", type: "Fact" });

  const { logs, unlinkedCount } = await backend.call("decisions.byIssue", undefined, dana);
  expect(unlinkedCount).toBe(1);
  expect(logs).toMatchObject([
    { issue: { ref: boat.ref }, sessions: [], decisions: [{ statement: "W-2 stays red" }] },
    { issue: { ref: pier.ref }, sessions: [{ sessionId }], decisionCount: 2 },
  ]);
  const waysToPier = [pier.entityId, logs[1]?.decisionIds?.[0]];
  for (const about of waysToPier) {
    const found = await backend.call("decisions.byIssue", { limit: 1, about }, dana);
    expect(found.logs).toMatchObject([
      { issue: { ref: pier.ref }, sessions: [{ sessionId }], decisionCount: 2 },
    ]);
  }
  const read: string[] = [];
  for (let cursor: string | null | undefined; cursor !== null; ) {
    const input = { issueEntityId: pier.entityId, cursor, limit: 1 };
    const page = await backend.call("decisions.log", input, dana);
    read.push(...page.entries.map(({ statement }) => statement));
    cursor = page.nextCursor;
  }
  expect(read).toEqual(["Use oak", "Keep the old bolts"]);
  const { decisions } = await backend.call("issues.detail", { entityId: pier.ref }, dana);
  expect(decisions.map(({ statement }) => statement)).toEqual(read);
  expect(decisions.some(({ isPrivate }) => isPrivate)).toBe(false);

  await backend.call("sessions.setVisibility", { sessionId, scope: "restricted" }, dana);
  const own = await backend.call("issues.detail", { entityId: pier.ref }, dana);
  expect(own.decisions).toMatchObject([{ isPrivate: true }, { isPrivate: true }]);
  const seen = await backend.call("decisions.byIssue", { summary: false }, lee);
  expect(seen.logs.map(({ issue }) => issue.ref)).toEqual([boat.ref]);
  const forgotten = logs[0]?.decisionIds?.[0];
  expect(await invoke("forget", { eventId: forgotten })).toMatchObject({ ok: true });
  for (const about of [...waysToPier, boat.entityId, forgotten]) {
    expect((await backend.call("decisions.byIssue", { about }, lee)).logs).toEqual([]);
  }
});

test("a memory is corrected and forgotten by the person who remembered it", async () => {
  const { backend, dana, lee } = home;
  const remembered = await invoke("remember", { statement: "The tide turns at six" });
  const { eventId } = Object(remembered).output;
  expect(await invoke("forget", { eventId }, lee)).toEqual({
    ok: false,
    error: { message: "Only the person whose memory this is can change it." },
  });
  const found = async () =>
    (await backend.call("search.universal", { query: "tide turns" }, dana)).map(
      ({ title }) => title,
    );
  await invoke("remember", { statement: "The tide turns at seven", supersedes: eventId });
  expect(await found()).toEqual(["The tide turns at seven"]);
  expect(await invoke("forget", { eventId })).toMatchObject({ ok: false });
  expect(await invoke("publish", {})).toMatchObject({ ok: false });
  expect(await invoke("remember", { statement: " " })).toMatchObject({ ok: false });
});

test("issues are listed as their reader asks for them", async () => {
  const { backend, dana } = home;
  const { entityId, ref } = await backend.call("items.create", { title: "Count ropes" }, dana);
  for (const title of ["Coil ropes", "Buy ropes"]) {
    await backend.call("items.create", { title }, dana);
  }
  const assigneePrincipalId = dana.caller.principalId;
  await backend.call("items.assign", { entityId, assigneePrincipalId }, dana);
  const refs = async (input: object) => {
    const answer = await invoke("list_issues", input);
    return Object(answer).output.issues.map((issue: { ref: string }) => issue.ref);
  };
  expect(await refs({ assignee: "me" })).toEqual([ref]);
  expect(await refs({ assignee: "none", statusGroup: "open", limit: 1 })).toHaveLength(1);
  expect(await refs({ statusGroup: "done" })).toEqual([]);
});
