/*
 * Plays pages that open, tail, steer and leave a teammate's session, with a test daemon and a
 * scripted teammate on the other side. The service keeps one entry per session, and each page
 * holds a handle to it and a cursor into its events. The tests cover that sharing, the release of
 * the last handle, recovery after a lost watch or a removal, and the sentences shown on refusal.
 */
import { afterAll, beforeEach, expect, test } from "vitest";
import { IPC } from "../../shared/channels.ts";
import { Refusal, TestDaemon } from "../cli/test-daemon.ts";
import { wiredApp } from "../shell/channels/test-services.ts";
import { TeammateJoinService } from "./teammate-join-service.ts";
import { BEN, SESSION, TestTeammate } from "./test-teammate.ts";

const daemon = await TestDaemon.start();
let ben: TestTeammate;
let joins: TeammateJoinService;

afterAll(() => daemon.stop());
beforeEach(() => {
  ben = new TestTeammate(daemon);
  daemon.takeAsked();
  joins = new TeammateJoinService({ env: daemon.env });
});

/**
 * Without a team the workspace becomes null, and the daemon records a bare "join" instead of "join
 * org_crew".
 */
const open = (name: unknown = "Ben Okoro", team?: string) => joins.open(SESSION, BEN, name, team);

test("a page joins a session, follows it and steers its agent", async () => {
  const join = await open(" Ben Okoro ", "org_crew");
  expect(join).toEqual({
    handle: expect.stringMatching(/^[0-9a-f-]{36}$/),
    sessionId: SESSION,
    name: "Ben Okoro",
    title: "Tides",
    canSteer: true,
    me: "ana",
    people: { [BEN]: "Ben" },
  });
  const asked = daemon.takeAsked();
  // `map` and `live` are sent side by side once the join is through, so their order is not fixed
  // and the record is sorted first.
  expect(asked.toSorted()).toEqual(["join org_crew", "live org_crew", "map org_crew"]);

  ben.says("On it.");
  // Fields of a wrong shape do not cost the message: the number becomes an empty text and the
  // unknown role reads as "user".
  ben.happens("message_posted", { text: 7, blocks: [{ kind: "new" }], role: "robot" });
  ben.happens("message_delivered", { messageId: "m1", via: "stop" });
  ben.happens("message_delivered", { messageId: "m2", via: "of a newer version" });
  ben.happens("run_started", { harness: "codex" });
  // A null cursor reads from the start. The cursor that comes back counts events of all kinds, so
  // two messages, two deliveries and one run event make "5".
  const tail = await joins.tail(join.handle, null, "running");
  expect(tail).toEqual({
    messages: [
      expect.objectContaining({ messageId: "On it.", role: "assistant", text: "On it." }),
      expect.objectContaining({ messageId: expect.stringMatching(/2$/), role: "user", text: "" }),
    ],
    deliveries: [
      expect.objectContaining({ messageId: "m1", via: "stop" }),
      expect.objectContaining({ messageId: "m2" }),
    ],
    runEvents: [
      expect.objectContaining({
        type: "quillmere.session.run_started",
        actorPrincipalId: BEN,
        payload: { harness: "codex" },
      }),
    ],
    ended: null,
    cursor: "5",
    reach: { live: true, deliversAt: "step" },
    state: { kind: "working", words: "working", canSteer: true },
  });

  // Trimming only serves to detect a blank message; what is sent keeps its spaces.
  await joins.steer(join.handle, " Stop here. ");
  expect(daemon.asked.at(-1)).toEqual({
    action: "steer org_crew",
    body: { sessionId: SESSION, text: " Stop here. " },
  });
  await expect(joins.steer(join.handle, " ")).rejects.toThrow("Type a message first.");
  const long = "a".repeat(20_001);
  await expect(joins.steer(join.handle, long)).rejects.toThrow("too long to send");
});

test("pages share one join, each with its own cursor, until the last one lets go", async () => {
  // `open` reaches the map and stores its entry before its first await, so the second call finds
  // the entry of the first. An await between lookup and storing would let both join. The name
  // given first stays.
  const [first, second] = await Promise.all([open(), open("Somebody")]);
  expect(second.name).toBe(first.name);
  expect(daemon.takeAsked().filter((action) => action === "join")).toHaveLength(1);
  for (let count = 1; count <= 10; count += 1) ben.says(String(count));
  // "x" is no number and reads from 0, giving all 10 events; "3" skips three and gives 7. Both
  // tails wait for the same read, hence the single "watching" call.
  const [all, some] = await Promise.all([
    joins.tail(first.handle, "x", null),
    joins.tail(second.handle, "3", null),
  ]);
  expect(daemon.takeAsked()).toEqual(["watching"]);
  expect([all, some].map(({ messages, cursor }) => [messages.length, cursor])).toEqual([
    [10, "10"],
    [7, "10"],
  ]);
  // A cursor beyond the 10 stored events slices to nothing rather than failing.
  expect((await joins.tail(second.handle, "25", null)).messages).toEqual([]);

  await joins.leave(first.handle);
  expect(ben.isWatched).toBe(true);
  await joins.leave(second.handle);
  expect(ben.isWatched).toBe(false);
  await expect(joins.tail(second.handle, "10", null)).rejects.toThrow(
    "This session is no longer joined here. Open it again.",
  );
});

test("a window that closes without a word leaves its session", async () => {
  const { window } = wiredApp({ teammateJoin: joins });
  // The page never calls leave here, so closing the window has to release the handle. The release
  // is asynchronous, which is why the test polls.
  await window.request(IPC.teammatesLiveOpen, SESSION, BEN, "Ben", null);
  expect(ben.isWatched).toBe(true);
  window.close();
  await expect.poll(() => ben.isWatched).toBe(false);
});

test("a watch that begins anew hands nothing on twice and loses nothing", async () => {
  const { handle } = await open();
  for (const text of ["1", "2", "3"]) ben.says(text);
  await joins.tail(handle, null, null);
  ben.forget(2);
  ben.says("4");
  // The cursor counts events stored by the service, not those the daemon still has. Three are
  // stored, so a repeated event would appear here next to "4", and a lost one would leave the list
  // empty.
  const tail = await joins.tail(handle, "3", null);
  expect(tail.messages.map(({ text }) => text)).toEqual(["4"]);
});

test("whoever was taken out and is invited again gets in by opening the session", async () => {
  const { handle } = await open("Ben");
  // The working answers are kept so that they can be put back when the teammate invites again.
  const { join, watching } = daemon.answers;
  const removed = () => {
    throw new Refusal("removed", "Ben took you out of this session.");
  };
  Object.assign(daemon.answers, { watching: removed, join: removed });
  expect(await joins.tail(handle, null, null)).toMatchObject({
    shutOut: "Ben took you out of this session.",
  });
  await expect(open()).rejects.toThrow("Could not join Ben's session: Ben took you out");

  // The first join that succeeds restores both answers, so watching works again only from that
  // moment.
  daemon.answers.join = (body) => {
    Object.assign(daemon.answers, { join, watching });
    return join?.(body);
  };
  ben.says("Welcome back.");
  await open();
  // The old handle still reads, because opening again joined the same watch and kept its entry
  // instead of making a new one.
  const tail = await joins.tail(handle, null, null);
  expect([tail.messages.length, tail.shutOut]).toEqual([1, undefined]);
});

test("the app's end leaves every session, also one that is still being joined", async () => {
  const { handle } = await open();
  await joins.leaveAll();
  expect(ben.isWatched).toBe(false);
  await expect(joins.tail(handle, null, null)).rejects.toThrow("no longer joined");

  // The entry is stored but its join is pending when `leaveAll` clears the map. After the join,
  // `open` looks its handle up once more, finds nothing and fails. The expectation is attached
  // first so that the rejection is handled when it comes.
  const late = expect(open()).rejects.toThrow("no longer joined");
  await joins.leaveAll();
  await late;
  expect(ben.isWatched).toBe(false);
});

// The code is the same in each case, so the wording alone picks the explanation. The first message
// also says "not allowed", yet being offline wins; the second shows that capitals do not matter.
test.each([
  {
    code: "x",
    message: "None of Ben's devices is online: not allowed.",
    told: /^Ben's laptop is offline/,
  },
  {
    code: "x",
    message: "Ben Did Not Let You Join this session.",
    told: /^Ben has not let you join/,
  },
  {
    code: "x",
    message: "It is not live on its owner's computer.",
    told: /has ended on their laptop/,
  },
  { code: "x", message: "It did not answer in time.", told: /laptop did not answer the join/ },
  {
    code: "x",
    message: "Out of tea.",
    told: `Could not join Ben's session: Out of tea. To follow it in a terminal instead, run: quillmere tui ${SESSION}`,
  },
])("a refused join is explained: $message", async ({ code, message, told }) => {
  daemon.answers.join = () => {
    throw new Refusal(code, message);
  };
  await expect(open("Ben")).rejects.toThrow(told);
  // A failed join removes its entry, so this opens a new one. Its name shows that: the blank one
  // falls back to "your teammate" instead of keeping "Ben".
  daemon.answers.join = () => ({ canSteer: false });
  expect(await open("")).toMatchObject({ name: "your teammate", canSteer: false });
});

test("what is no session, no person and no handle is refused", async () => {
  await expect(joins.open("s1", BEN, "Ben", null)).rejects.toThrow("Name the session.");
  await expect(joins.open(SESSION, "", "Ben", null)).rejects.toThrow("Name whose session it is.");
  // Something that is no string holds no session: steering fails with a sentence, while leaving
  // just returns.
  await expect(joins.steer({}, "Hi")).rejects.toThrow("no longer joined here");
  await joins.leave(7);
  expect(daemon.takeAsked()).toEqual([]);
});

test("steering says who is in the way", async () => {
  const { handle } = await open("Ben");
  daemon.answers.steer = () => {
    throw new Refusal("not_found");
  };
  await expect(joins.steer(handle, "Hi")).rejects.toThrow("Ben's laptop is not answering");
  ben.canSteer = false;
  // The tail has to come first, since reading is how the watch learns that steering was withdrawn.
  // `deliversAt` then drops out of the reach.
  expect((await joins.tail(handle, null, "idle")).reach).toEqual({ live: true });
  await expect(joins.steer(handle, "Hi")).rejects.toThrow("Ben let you watch this session");
  ben.ended = "ended";
  expect(await joins.tail(handle, null, null)).toMatchObject({
    ended: { reason: null },
    reach: { live: false },
    state: { kind: "ended" },
  });
  await expect(joins.steer(handle, "Hi")).rejects.toThrow("Ben's session has ended");
});

// Writing outweighs a listed "idle". While the agent waits, the listed status decides between left
// open, ended and waiting for Ben. With no activity known, "needs_input" still means waiting, and
// an unknown status such as "paused" reads as working.
test.each([
  { activity: "writing", heard: "idle", words: "working" },
  { activity: "waiting", heard: "idle", words: "left open" },
  { activity: "waiting", heard: "finished", words: "ended" },
  { activity: "waiting", heard: "running", words: "waiting for Ben" },
  { activity: undefined, heard: "needs_input", words: "waiting for Ben" },
  { activity: undefined, heard: "paused", words: "working" },
])("an agent that is $activity, listed as $heard, reads $words", async (row) => {
  const { handle } = await open();
  ben.activity = row.activity;
  const { state, reach } = await joins.tail(handle, null, row.heard);
  // Its page offers to stop whatever is live.
  expect([state.words, reach.live]).toEqual([row.words, row.words !== "ended"]);
});
