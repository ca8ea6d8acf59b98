/*
 * Drives typed commands and received invitations through the service against a shared test daemon.
 * Commands are checked from the raw line to the sentence shown, including those that must stop
 * before any call. Invitations are followed from the daemon's list to a notice and on to the route
 * that a click opens.
 */
import { afterAll, beforeEach, expect, test } from "vitest";
import { Refusal, TestDaemon } from "../cli/test-daemon.ts";
import { TestHome } from "../cli/test-home.ts";
import { TeammatesLiveService } from "./live-service.ts";
import { SessionInvitesService } from "./session-invites-service.ts";
import { BEN, SESSION } from "./test-teammate.ts";

const daemon = await TestDaemon.start();
let invites: SessionInvitesService;

afterAll(() => daemon.stop());
beforeEach(() => {
  // The daemon outlives each test, so its answers and its record of calls are emptied here. The
  // service is made anew because it remembers told invitation ids, which would silence the same
  // ids in a later test.
  daemon.answers = {};
  daemon.takeAsked();
  invites = new SessionInvitesService({ env: daemon.env });
});

const command = async (text: string, title?: string) =>
  (await invites.command(SESSION, text, title)).message;

test("a person on no team has nobody to meet, and is told why", async () => {
  const alone = new TestHome();
  alone.run(["enable", "--local", "--no-folder"]);
  const own = new SessionInvitesService({ env: alone.env });
  expect(await own.fresh()).toEqual([]);
  expect(await own.command(SESSION, "/guests", null)).toEqual({
    ok: true,
    message: "Nobody else is in this session, and nobody is invited.",
  });
  // One refusal surfaces in two shapes: a command returns it as a failed message, while the live
  // list files it under `off` because of its code.
  const off = "Sign in to share live sessions with your team.";
  expect(await own.command(SESSION, "/invite ben", null)).toEqual({ ok: false, message: off });
  expect(await new TeammatesLiveService({ env: alone.env }).live(null)).toMatchObject({ off });
  alone.remove();
});

test.each([
  { text: " /guests ", answer: { guests: [] }, line: /^Nobody else is in this session/ },
  {
    text: "/guests",
    answer: {
      guests: [
        { name: "Ben", state: "joined", steer: true },
        { name: "Cleo", state: "joined", steer: false },
        { name: "Dana", state: "workspace", steer: false },
        { name: "Eli", state: "invited", steer: false },
      ],
    },
    line: "Ben: in the session, can steer\nCleo: in the session, watching\nDana: invited to the workspace, not joined yet\nEli: invited, not in yet",
  },
  {
    text: "/invite\n ben@b.example",
    answer: { kind: "workspace", email: "ben@b.example", replayed: true },
    line: "ben@b.example is not on your team yet, so they got an invite to the workspace (already sent). Once they join and sign in on Quillmere Local, this session opens for them.",
  },
  { text: "/invite Ben", answer: { name: "Ben", delivered: false }, line: /laptop is offline/ },
  { text: "/remove Ben", answer: { name: "Ben", cut: 0 }, line: /^Ben's invite is taken back/ },
  { text: "/remove Ben", answer: { name: "Ben", cut: 2 }, line: /^Ben is out of this session/ },
])("$text tells: $line", async ({ text, answer, line }) => {
  // All three actions get the same answer, since the typed line alone decides which of them is
  // asked.
  daemon.answers = { guests: () => answer, invite: () => answer, remove: () => answer };
  expect(await command(text)).toMatch(line);
});

test("a line that is no command, or names nobody, asks nothing", async () => {
  const none = "That is not /invite, /guests or /remove.";
  // The parser takes no words after /guests and minds upper case, so both lines count as no
  // command at all.
  expect(await command("/guests all")).toBe(none);
  expect(await command("/Invite Ben")).toBe(none);
  // These two do parse, but their name is unusable: empty here, and below 321 characters where 320
  // are allowed. The answer is then the usage of that very command.
  expect(await command("/invite ")).toMatch(/^\/invite <name or email> /);
  expect(await command(`/remove ${"a".repeat(321)}`)).toMatch(/^\/remove <name> /);
  expect(await invites.command("s1", "/guests", null)).toMatchObject({ ok: false });
  expect(daemon.takeAsked()).toEqual([]);
});

test("an invitation carries the session's title, and a refusal its own words", async () => {
  daemon.answers.invite = () => ({ name: "Ben", delivered: true });
  await command("/invite Ben", "t".repeat(300));
  await command("/invite Ben", "");
  // The title of 300 characters is cut to 200. An empty one is falsy, so the body gets no `title`
  // key rather than an empty string.
  expect(daemon.asked.map(({ body }) => body)).toEqual([
    { sessionId: SESSION, who: "Ben", title: "t".repeat(200) },
    { sessionId: SESSION, who: "Ben" },
  ]);
  daemon.answers.invite = () => {
    throw new Refusal("off", "Sign in first.");
  };
  expect(await invites.command(SESSION, "/invite Ben", null)).toEqual({
    ok: false,
    message: "Sign in first.",
  });
});

test("an invitation is told once, and leads to the session", async () => {
  const invite = { sessionId: SESSION, openedAt: null, live: true, state: "live" };
  // The first invitation is complete. The second counts as ended by its `state` although `live` is
  // true, and has no principal id, so no owner. The third was opened before and must not show up.
  const received = [
    { ...invite, inviteId: "1", fromName: "Ben", title: "Tides", from: { principalId: BEN } },
    { ...invite, inviteId: "2", fromName: null, title: null, state: "ended", from: {} },
    { ...invite, inviteId: "3", fromName: "Ben", title: null, openedAt: "2026-12-01" },
  ];
  // No answer, an answer without a list and a list with a null in it must each give an empty list,
  // never a rejection, so that a later look can still succeed.
  for (const other of [undefined, () => ({}), () => ({ invites: [null] })]) {
    if (other) daemon.answers.invites = other;
    expect(await invites.fresh()).toEqual([]);
  }
  daemon.answers.invites = () => ({ invites: received });
  // Both calls may receive the same list. Filtering and marking as told happen with no await in
  // between, so one call takes both notices and the other gets none, whichever is first. That is
  // why the results are joined before comparing.
  const [both, again] = await Promise.all([invites.fresh(), invites.fresh()]);
  expect([...both, ...again]).toMatchObject([
    { owner: BEN, title: 'Ben invited you into "Tides"', body: expect.stringMatching(/steer/) },
    {
      title: "A teammate invited you into their session",
      body: expect.stringMatching(/^It has ended/),
    },
  ]);
  // A notice with an owner leads to that shared session; without one there is nobody to open it
  // from, so the list of sessions is shown.
  const routes = await Promise.all([...both, ...again].map((notice) => invites.open(notice)));
  expect(routes).toEqual([
    { kind: "shared-session", owner: BEN, id: SESSION },
    { kind: "sessions" },
  ]);
});
