import { afterAll, beforeEach, expect, test } from "vitest";
import { Refusal, TestDaemon } from "../cli/test-daemon.ts";
import { TeammateWatch } from "./teammate-watch.ts";
import { BEN, SESSION, TestTeammate } from "./test-teammate.ts";

const daemon = await TestDaemon.start();
let ben: TestTeammate;
let watch: TeammateWatch;
let now: number;

afterAll(() => daemon.stop());
beforeEach(() => {
  now = Date.parse("2026-12-31T08:00:00.000Z");
  ben = new TestTeammate(daemon);
  daemon.takeAsked();
  watch = new TeammateWatch({
    env: daemon.env,
    workspace: null,
    to: BEN,
    sessionId: SESSION,
    name: "Ben",
    now: () => now,
  });
});

/** What can happen, in a word. */
const EVENTS: Record<string, () => unknown> = {
  join: () => watch.join(),
  read: () => watch.read(),
  leave: () => watch.leave(),
  /** The daemon loses its watch. */
  drop: () => {
    ben.isWatched = false;
  },
  later: () => {
    now += 2_000;
  },
  live: () => {
    ben.state = "live";
  },
  offline: () => {
    ben.state = "offline";
  },
  over: () => {
    ben.state = "ended";
  },
  /** Ana is on the team no more: first its relay is gone, then the daemon knows why. */
  expel: () => {
    ben.isWatched = false;
    daemon.answers.live = () => {
      throw new Refusal("off", "You are not on this team any more.");
    };
  },
  readmit: () => {
    ben = new TestTeammate(daemon);
  },
  /** The watch itself says that the session ended, or that Ben's computer fell silent. */
  ended: () => {
    ben.ended = "ended";
  },
  silent: () => {
    ben.ended = "dropped";
  },
};

function state(): string {
  if (watch.shutOut) return watch.shutOut;
  if (watch.ended) return "ended";
  if (watch.watching) return "joined";
  return watch.quiet ? "quiet" : "dropped";
}

test.each([
  ["join", "joined"],
  ["join read", "joined"],
  // Ben is there still: the watch is made anew at once.
  ["join drop read", "joined"],
  ["join drop read drop read", "dropped"],
  ["join drop read drop read later read", "joined"],
  // Silence is no ending.
  ["join drop offline read", "quiet"],
  ["join silent offline read", "quiet"],
  ["join drop offline read live read", "quiet"],
  ["join drop offline read live later read", "joined"],
  ["join drop offline read over later read", "ended"],
  ["join drop over read", "ended"],
  ["join ended read", "ended"],
  ["join ended read live later read", "ended"],
  ["join leave", "dropped"],
  ["join expel read", "You are not on this team any more."],
  ["join drop offline read later expel read", "You are not on this team any more."],
  ["join expel read readmit later read", "joined"],
])("after %s the watch is %s", async (events, expected) => {
  for (const event of events.split(" ")) await EVENTS[event]?.();
  expect(state()).toBe(expected);
});
