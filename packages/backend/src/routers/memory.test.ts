/*
 * Runs the memory procedures against a started test backend and checks what can be recalled, who
 * may see it, and which sessions still wait for a model. Each test builds its own home with
 * `workspace`, whose helpers append captured events as sessions and write notes by hand where a
 * model would. Tests move `clock.now` themselves, because whether a session counts as unread
 * depends on its age and on how long it has been quiet. Teardown goes through one shared list,
 * which is emptied after each test.
 */
import { randomUUID } from "node:crypto";
import { afterEach, expect, test } from "vitest";
import { captured, said, startTestBackend } from "../test-backend.ts";

const undo: (() => unknown)[] = [];
afterEach(async () => {
  // `splice(0)` empties the list before the first step runs, so a step that throws is not run
  // again after the next test. Newest steps go first.
  for (const step of undo.splice(0).reverse()) await step();
});

/**
 * In milliseconds, since `clock.now` is also handed to `new Date`.
 */
const MINUTE = 60_000;

/** A workspace with one session of Dana's; `price` is what a model reads a session for. */
async function workspace({ price = 0, hasModel = true } = {}) {
  const notesModel = hasModel ? "claude-haiku-5-5" : undefined;
  const inUse = async () => {
    // A price of 0 stands for a model that is not billed. Without a model `writesNotes` is false
    // too, which is what leaves memory off by default in the last test.
    return { isBilled: price > 0, writesNotes: hasModel, usdPerNote: price, notesModel };
  };
  const nothing = async () => undefined;
  const home = await startTestBackend({
    modelKeys: { inUse, add: async () => ({ refusal: "No." }), remove: nothing },
  });
  // Registered right after the start, so the backend also stops when a later line of the test
  // throws.
  undo.push(() => home.stop());
  const { backend, dana, clock } = home;
  clock.now += MINUTE;
  // Appends one created event and one message for each line, then returns the ids that notes can
  // cite.
  const session = async (title: string, lines: string[], at = "09:00", daysAgo = 0) => {
    const sessionId = randomUUID();
    const agent = "claude-code";
    const events = [
      captured(dana, "quillmere.session.created", { sessionId, title, agent }, at, daysAgo),
      ...lines.map((text, place) => {
        // Speakers alternate from the user on, so `["Go.", "Done."]` is a prompt and its answer,
        // and an even number of lines ends with the agent.
        const role = place % 2 === 0 ? ("user" as const) : ("assistant" as const);
        const message = { sessionId, messageId: randomUUID(), text, agent, role };
        const told = { ...message, origin: "transcript" as const };
        const type = "quillmere.session.message_posted";
        // The place becomes the second: at "08:00" the first line is said at 08:00:01, after the
        // created event. This holds for up to 59 lines, as the next would get second 60.
        return captured(dana, type, told, `${at}:${String(place + 1).padStart(2, "0")}`, daysAgo);
      }),
    ];
    await backend.call("log.append", { events, from: "capture" }, dana);
    // Dropping the created event makes `eventIds[i]` the id of `lines[i]`.
    return { sessionId, eventIds: events.slice(1).map(({ id }) => id) };
  };
  // Writes the note a model would have written under "summary@1". The outcome and the decisions
  // all cite the session's last message.
  const conclude = (
    { sessionId, eventIds }: { sessionId: string; eventIds: string[] },
    outcome: string,
    decisions: string[] = [],
  ) => {
    const citations = eventIds.slice(-1);
    const claims = decisions.map((text) => ({ text, citations }));
    const lists = { decisions: claims, openQuestions: [], deadEnds: [] };
    const distillate = { status: "ok", outcome: { text: outcome, citations }, ...lists } as const;
    // Taken from the test's clock, not the machine's, so that it fits the times of the seeded
    // events.
    const until = new Date(clock.now).toISOString();
    const version = "summary@1";
    const note = {
      sessionId,
      version,
      distillate,
      update: null,
      basisEventId: citations[0] ?? "",
      until,
    };
    return backend.call("notes.write", note, dana);
  };
  // A refused tool call comes back as its message instead of throwing, so a test that ignores the
  // result does not notice a refusal here.
  const use = async (name: string, input: object, who = dana) => {
    const answer = await backend.call("tools.invoke", { name, input }, who);
    return answer.ok ? answer.output : answer.error.message;
  };
  const recalled = async (query: string, who = dana) =>
    (await backend.call("memory.recall", { query }, who)).map(({ content }) => content);
  return { ...home, session, conclude, use, recalled };
}

test("what was remembered, noted and said answers a question, with its source", async () => {
  const { backend, dana, session, conclude, use, recalled } = await workspace();
  const totals = await session("Totals", ["Totals are off.", "The last line was rounded twice."]);
  await conclude(totals, "Invoice totals are right.", ["Round once for each invoice line."]);
  await use("remember", { statement: "Finance wants invoices rounded per line." });
  // The statement that somebody remembered comes before the decision taken from the note.
  expect(await recalled("How should invoice lines be rounded?")).toEqual([
    "Finance wants invoices rounded per line.",
    "Round once for each invoice line.",
  ]);
  // The first hit is the remembered statement. The second comes from the note and carries its
  // citation: `eventIds[1]`, the rounding line.
  const [, note] = await backend.call("memory.recall", { query: "rounding invoice lines" }, dana);
  const { sessionId } = totals;
  const cited = { entityId: sessionId, sessionId, title: "Totals" };
  expect(note?.citations).toEqual([{ sourceEventId: totals.eventIds[1], session: cited }]);
  // Only containment is checked, since the note's outcome speaks of totals as well.
  expect(await recalled("Which totals are off?")).toContain("Totals are off.");
  expect(await recalled("Which colour is the harbor?")).toEqual([]);
  // A query without a single word finds nothing, and is no error.
  expect(await recalled("?!")).toEqual([]);
});

test("what was forgotten is gone at once, also where a session or a note repeats it", async () => {
  const { backend, dana, session, conclude, use, recalled } = await workspace();
  const lamp = await session("Lamp", ["Which oil?", "The lamp burns whale oil."]);
  // Differs from the statement remembered below in its last mark alone, "!" for ".". Forgetting
  // has to reach such near copies too.
  await conclude(lamp, "Lit.", ["The lamp burns whale oil!"]);
  const { sessionId } = lamp;
  const { entityId } = await backend.call("items.create", { title: "Light it" }, dana);
  // The brief belongs to the item, so the session must be linked before its memories can show up
  // there.
  await backend.call("items.linkSession", { entityId, sessionId }, dana);
  const briefed = async () =>
    (await backend.call("briefs.detail", { entityId }, dana)).lines.map(({ text }) => text);
  // Gives one list of decisions for each inbox entry. `[[]]` further down therefore means that the
  // entry is still there and its decision is gone, while `[]` would mean no entry.
  const news = async () =>
    (await backend.call("inbox.view", { box: "inbox" }, dana)).map(({ detail }) =>
      detail?.decisions?.map((decision) => decision.statement),
    );
  const statement = "The lamp burns whale oil.";
  expect(await news()).toEqual([["The lamp burns whale oil!"]]);
  const known = Object(await use("remember", { statement, sessionId }));
  // The message, the note and the remembered statement all say this, yet recall answers once. The
  // brief in the next check lists both spellings.
  expect(await recalled("lamp oil")).toEqual([statement]);
  expect(await briefed()).toEqual([statement, "The lamp burns whale oil!", "Lit."]);
  // Superseding hides the old statement along with its copies in the note and the transcript, so
  // only the gas lamp is recalled afterwards.
  const fixed = { statement: "The lamp burns gas.", supersedes: known.eventId };
  const { eventId } = Object(await use("remember", fixed));
  expect(await recalled("What does the lamp burn?")).toEqual(["The lamp burns gas."]);
  // Forgets the correction, not the first statement. The whale oil must not come back because its
  // successor is gone.
  await use("forget", { eventId });
  expect(await recalled("What does the lamp burn?")).toEqual([]);
  // The outcome "Lit." does not repeat what was forgotten, so it stays.
  expect(await briefed()).toEqual(["Lit."]);
  expect(await news()).toEqual([[]]);
  const found = await backend.call("search.universal", { query: "burns", limit: 10 }, dana);
  // Hits of other types are left out of this check; it speaks for decisions alone.
  expect(found.filter(({ type }) => type === "decision")).toEqual([]);
  const { memories } = await backend.call("memory.review", undefined, dana);
  expect(memories.map((memory) => memory.statement)).toEqual(["Lit."]);
  // The session's log ends with an event secured by the session itself, though the correction and
  // the forgetting passed no session id.
  const log = await backend.call("log.read", { sessionId }, dana);
  expect(log.events.at(-1)).toMatchObject({
    type: "quillmere.memory.curated",
    securable: { kind: "session", id: sessionId },
  });
  // The id no longer opens anything either: it is refused as not found, not answered with an empty
  // moment.
  const gone = backend.call("memory.moment", { id: eventId, kind: "remembered" }, dana);
  await expect(gone).rejects.toMatchObject({ code: "NOT_FOUND" });
});

test("nobody reads or marks what comes from a session that is closed to them", async () => {
  const { backend, dana, lee, session, conclude, use, recalled } = await workspace();
  const pier = await session("Pier", ["Who pays?", "The harbor master pays for the pier."]);
  await conclude(pier, "The pier is paid for.");
  await use("remember", { statement: "The pier costs 900.", sessionId: pier.sessionId });
  const review = async (who: typeof dana) =>
    (await backend.call("memory.review", undefined, who)).memories;
  // While the session is open, Lee reads both memories as Dana's. The order, remembered before
  // derived, is what the destructuring below relies on.
  expect(await review(lee)).toMatchObject([
    { statement: "The pier costs 900.", mine: false, by: "Dana" },
    { kind: "derived", mine: false, by: "Dana", session: { title: "Pier" } },
  ]);
  const [remembered, derived] = await review(dana);
  if (!remembered || !derived) throw new Error("Two memories are needed.");
  const mark = (memory: typeof derived, who: typeof dana) =>
    backend.call("memory.markShareable", { ...memory, shareable: true }, who);
  // Lee may read this memory but not mark it, hence FORBIDDEN. Once the session is closed to Lee
  // the same call says NOT_FOUND, which no longer admits that the memory exists.
  await expect(mark(derived, lee)).rejects.toMatchObject({ code: "FORBIDDEN" });
  await mark(derived, dana);
  // Marking the derived memory leaves the remembered one from the same session unshared.
  expect(await review(dana)).toMatchObject([{ shareable: false }, { shareable: true, mine: true }]);

  // `remember` was given a session but no message. The moment cites the last line said by then and
  // puts the line before it under `before`.
  const moment = await backend.call("memory.moment", remembered, lee);
  expect(moment).toMatchObject({
    before: [{ who: "Dana", text: "Who pays?", sessionTitle: "Pier" }],
    cited: [{ who: "Claude Code", text: "The harbor master pays for the pier." }],
  });

  const { sessionId } = pier;
  await backend.call("sessions.setVisibility", { sessionId, scope: "restricted" }, dana);
  expect(await review(lee)).toEqual([]);
  expect(await recalled("Who pays for the pier?", lee)).toEqual([]);
  // The same question still finds something for Dana, so Lee's empty answer comes from the closed
  // session and not from the query.
  expect(await recalled("Who pays for the pier?")).not.toEqual([]);
  await expect(backend.call("memory.moment", derived, lee)).rejects.toThrow("access");
  await expect(mark(derived, lee)).rejects.toMatchObject({ code: "NOT_FOUND" });
});

test("settings say what waits and what it costs, before anything is read", async () => {
  // At 0.004 for a note, one waiting session costs 0.004 and a hundred cost 0.4, the two sums
  // expected below.
  const { backend, dana, clock, session, conclude } = await workspace({ price: 0.004 });
  const settings = () => backend.call("memory.settings", undefined, dana);
  const unread = async () =>
    (await backend.call("notes.unread", { limit: 9 }, dana)).sessions.length;
  const fresh = await session("Fresh", ["Go.", "Done."], "08:00");
  // Thirty days back is too old to be read unasked. This session is the one counted under
  // `history`, while "Fresh" is the one under `progress`.
  await session("Old", ["Go.", "Done."], "08:00", 30);
  clock.now += 30 * MINUTE;
  const first = await settings();
  expect(first).toMatchObject({
    active: "summary@1",
    shadow: null,
    isDefault: true,
    changedBy: null,
    servedToYou: 0,
    history: { sessions: 1, capped: false, usd: 0.004, requested: null },
    progress: [{ key: "summary@1", read: 0, waitingSessions: 1, stored: 0 }],
    waitingByVersion: { "detailed@1": { sessions: 1, capped: false } },
  });
  // Compared loosely, as the sum is a floating point number.
  expect(first.versions[0]?.usdPerHundredSessions).toBeCloseTo(0.4);
  const docs = await backend.call("docs.knowledgeStatus", undefined, dana);
  expect(docs).toMatchObject({ state: "queued", next: { kind: "summarizing", pending: 1 } });
  expect(await unread()).toBe(1);
  // With its note written, "Fresh" moves from waiting to read and stored, and "Old" is still
  // untouched.
  await conclude(fresh, "Done.");
  expect(await settings()).toMatchObject({
    progress: [{ read: 1, waitingSessions: 0, stored: 1 }],
    servedToYou: 1,
  });
  // The request moves "Old" out of `history` and into the waiting sessions, so those go from 0
  // back to 1 without a new session.
  await backend.call("memory.readHistory", undefined, dana);
  const asked = await settings();
  expect(asked).toMatchObject({
    history: { sessions: 0, unread: [], requested: { by: { name: "Dana" } } },
    progress: [{ waitingSessions: 1 }],
  });
  expect(await unread()).toBe(1);
  // A change of the setup reads as many as it announces.
  for (const [active, shadow] of [["summary@1", "detailed@1"], ["detailed@1"]]) {
    // The second pair has no shadow, so `shadow` is undefined there and is sent as null.
    await backend.call("memory.setUp", { active: active ?? null, shadow: shadow ?? null }, dana);
    const detailed = (await settings()).progress.find(({ key }) => key === "detailed@1");
    // `asked` was taken before either change, so its count is an announcement that both setups
    // have to meet.
    expect(detailed?.waitingSessions).toBe(asked.waitingByVersion["detailed@1"]?.sessions);
  }
});

test("a session's new summary leaves its detailed notes as they are", async () => {
  const { backend, dana, clock, session, conclude } = await workspace();
  await backend.call("memory.setUp", { active: "summary@1", shadow: "detailed@1" }, dana);
  const pier = await session("Pier", ["Paint it.", "Painted, in two coats."]);
  const { sessionId, eventIds } = pier;
  const citations = eventIds.slice(-1);
  // This note carries its content in `claims` while its distillate abstains, and it still counts
  // as stored.
  const detailed = {
    sessionId,
    version: "detailed@1",
    claims: [{ type: "Fact", text: "It takes two coats.", citations }],
    distillate: { status: "abstain" as const, reason: "The summary has it." },
    update: null,
    basisEventId: citations[0] ?? "",
    until: new Date(clock.now).toISOString(),
  };
  await backend.call("notes.write", detailed, dana);
  // Written second and for the same session, under another version. Each version then has one
  // note, so neither replaced the other.
  await conclude(pier, "It is painted.");
  const { progress } = await backend.call("memory.settings", undefined, dana);
  expect(progress).toMatchObject([
    { key: "summary@1", stored: 1 },
    { key: "detailed@1", stored: 1 },
  ]);
});

test("a session whose agent waits for an answer is read once it has one", async () => {
  const { backend, dana, clock, session } = await workspace();
  const unread = async () =>
    (await backend.call("notes.unread", { limit: 9 }, dana)).sessions.length;
  const { sessionId } = await session("Pier", ["Go.", "May I?"]);
  const asked = {
    sessionId,
    runId: "run",
    harness: "claude-code",
    requestId: "r",
    tool: "Bash",
    options: [{ id: "yes", label: "Yes", kind: "allow_once" as const }],
  };
  // The request comes a minute after the agent's "May I?" and stays open until
  // `sessions.answerPermission` names the same `requestId`.
  const events = [captured(dana, "quillmere.session.permission_requested", asked, "09:01")];
  await backend.call("log.append", { events, from: "runtime" }, dana);
  clock.now += 30 * MINUTE;
  expect(await unread()).toBe(0);
  await backend.call(
    "sessions.answerPermission",
    { sessionId, requestId: "r", optionId: "yes" },
    dana,
  );
  // The same half hour that left the session unread-free above now makes it ready, so the open
  // request was what held it back.
  clock.now += 30 * MINUTE;
  expect(await unread()).toBe(1);
});

test("a session that works on in silence is read once its agent has handed back", async () => {
  const { backend, dana, clock, session } = await workspace();
  const unread = async () =>
    (await backend.call("notes.unread", { limit: 9 }, dana)).sessions.length;
  const { sessionId } = await session("Pier", ["Go.", "I run the tests first."]);
  const call = { kind: "tool_use", toolUseId: "1", name: "Bash", input: { command: "npm test" } };
  // `kind` is written again because `call` widened it to a plain string, and the block needs the
  // literal. The message has no text, only a tool call that has no result yet.
  const step = said(dana, sessionId, "", "09:01", { blocks: [{ ...call, kind: "tool_use" }] });
  await backend.call("log.append", { events: [step], from: "capture" }, dana);
  // Each step in time brings a heartbeat that names the session as alive, so the test is about a
  // running session that is quiet, not one that ended.
  const later = async (minutes: number) => {
    clock.now += minutes * MINUTE;
    const report = { host: "laptop", alive: [sessionId], gone: [] };
    await backend.call("capture.heartbeat", report, dana);
  };
  await later(30);
  expect(await unread()).toBe(0);
  const answer = said(dana, sessionId, "All green.", "09:40");
  await backend.call("log.append", { events: [answer], from: "capture" }, dana);
  await later(60);
  const waiting = { state: "waiting", since: "2026-11-04T09:40:00.000Z", source: "hook" } as const;
  // Posts a live status next to the log. `background` is the number of jobs still running after
  // the agent's turn.
  const tell = (background: number) =>
    backend.activity.post({ sessionId, status: { ...waiting, background } });
  // The agent waits, but one job still runs, so it has not handed back. No time passes before the
  // count drops to 0, so that drop alone makes the session ready.
  tell(1);
  expect(await unread()).toBe(0);
  tell(0);
  expect(await unread()).toBe(1);
  const ended = { sessionId, runId: "r", jobs: [] };
  // Cuts the time of day out of the ISO string: "2026-11-04T11:10:00.000Z" gives "11:10:00".
  const at = new Date(clock.now).toISOString().slice(11, 19);
  const jobsEnd = captured(dana, "quillmere.session.run_background", ended, at);
  await backend.call("log.append", { events: [jobsEnd], from: "runtime" }, dana);
  // The end of the jobs is activity of its own at the present time, so the wait starts over;
  // eleven quiet minutes are enough.
  expect(await unread()).toBe(0);
  await later(11);
  expect(await unread()).toBe(1);
  const request = captured(dana, "quillmere.session.run_requested", {
    ...{ sessionId, requestId: randomUUID(), runtimeId: "rt_danasmachine1" },
    ...{ harness: "claude-code", repository: { fullName: "acme/app" }, prompt: "Go on." },
  });
  // A requested run makes the session busy again before its agent has said a word.
  await backend.call("log.append", { events: [request], from: "runtime" }, dana);
  expect(await unread()).toBe(0);
});

test("of a long conversation a model reads the beginning and more of the end, in order", async () => {
  const { backend, dana, session } = await workspace();
  // Each line is its number and 4,500 characters of filler, about 180,000 in all, which is more
  // than a model is given.
  const lines = Array.from({ length: 40 }, (_, place) => `${place} ${"tide ".repeat(900)}`);
  const { sessionId } = await session("Tides", lines);
  const { messages } = await backend.call("notes.words", { sessionId }, dana);
  // `parseInt` stops at the first space, so "20 tide tide" gives 20.
  const places = messages.map(({ text }) => Number.parseInt(text, 10));
  // Kept are 0 to 4 and 20 to 39, in their order. The fifteen lines from 5 to 19 fall out of the
  // middle.
  expect(places).toEqual([0, 1, 2, 3, 4, ...Array.from({ length: 20 }, (_, place) => 20 + place)]);
});

test("the first model reads the last days alone, however long there was none", async () => {
  const { backend, dana, clock, session } = await workspace();
  const sessions = async () => (await backend.call("notes.unread", { limit: 9 }, dana)).sessions;
  const before = await session("Long ago", ["Go.", "Done."], "08:00");
  // Ninety days, counted in minutes.
  clock.now += 90 * 24 * 60 * MINUTE;
  expect(await sessions()).toEqual([]);
  const { history } = await backend.call("memory.settings", undefined, dana);
  // The old session is not lost: it is listed as history, which waits for a request.
  expect(history).toMatchObject({ unread: [before.sessionId] });
});

test("memory that is off reads nothing, and what came meanwhile only on request", async () => {
  const { backend, dana, clock, session, conclude, recalled } = await workspace();
  const settings = () => backend.call("memory.settings", undefined, dana);
  const setUp = (active: string | null, shadow: string | null = null) =>
    backend.call("memory.setUp", { active, shadow }, dana);
  const unread = async () =>
    (await backend.call("notes.unread", { limit: 9 }, dana)).sessions.length;
  const noted = await session("Tide", ["When?", "At noon."], "08:00");
  await conclude(noted, "The tide table hangs in the shed.");
  // Turning memory off hides the note from recall but does not delete it. It is counted under
  // `kept`, and recall finds it again once "summary@1" is back on.
  await setUp(null);
  expect(await recalled("tide table shed")).toEqual([]);
  expect(await settings()).toMatchObject({
    active: null,
    isDefault: false,
    changedBy: { name: "Dana" },
    progress: [],
    kept: [{ key: "summary@1", stored: 1 }],
  });
  await expect(backend.call("memory.readHistory", undefined, dana)).rejects.toThrow("is off");
  await session("Meanwhile", ["Go.", "Done."], "09:00");
  clock.now += 60 * MINUTE;
  expect(await unread()).toBe(0);
  await setUp("summary@1");
  // What was said while memory was off does not become unread by turning it on. It counts as
  // history instead.
  expect(await unread()).toBe(0);
  expect(await settings()).toMatchObject({ history: { sessions: 1 }, servedToYou: 1 });
  expect(await recalled("tide table shed")).toHaveLength(1);
  await expect(setUp("guesses@9")).rejects.toMatchObject({ code: "BAD_REQUEST" });
  // A shadow has to differ from the active version, and both must be known ones.
  await expect(setUp("summary@1", "summary@1")).rejects.toMatchObject({ code: "BAD_REQUEST" });
});

test("without a model memory is off until somebody turns it on, and everything else works", async () => {
  const { backend, dana, use, recalled } = await workspace({ hasModel: false });
  const settings = () => backend.call("memory.settings", undefined, dana);
  // Nobody chose this state, so `isDefault` is true although nothing is active. The setup below
  // makes it a choice, and is accepted without a model.
  expect(await settings()).toMatchObject({ active: null, isDefault: true, progress: [] });
  // Remembered statements need no model and no active version to be recalled.
  await use("remember", { statement: "The key hangs behind the door." });
  expect(await recalled("Where is the door key?")).toEqual(["The key hangs behind the door."]);
  await backend.call("memory.setUp", { active: "summary@1", shadow: null }, dana);
  expect(await settings()).toMatchObject({ active: "summary@1", isDefault: false });
});
