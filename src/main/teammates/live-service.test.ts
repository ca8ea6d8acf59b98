/*
 * Runs the live list against one test daemon, where `answers` sets what each call returns or
 * throws and `takeAsked` shows which workspace went along.
 */
import { afterAll, expect, test } from "vitest";
import { Refusal, TestDaemon } from "../cli/test-daemon.ts";
import { TeammatesLiveService } from "./live-service.ts";
import { BEN, SESSION } from "./test-teammate.ts";

const daemon = await TestDaemon.start();
afterAll(() => daemon.stop());

test("the list keeps what it understands, and tells why it is empty", async () => {
  const live = new TeammatesLiveService({ env: daemon.env });
  const row = { sessionId: SESSION, person: { id: BEN }, startedAt: "t", heardAt: "t" };
  const good = { ...row, status: "idle", state: "live", harness: "codex", title: "x".repeat(500) };
  // Only the first row survives: "paused" is no known status and "s1" no UUID, and a bad row costs
  // its neighbours nothing.
  const sessions = [good, { ...good, status: "paused" }, { ...good, sessionId: "s1" }];
  daemon.answers.live = () => ({ sessions, joinable: "yes" });
  const list = await live.live("org_crew");
  expect(list).toMatchObject({
    sessions: [{ person: { id: BEN, name: null }, agent: "codex", repo: null, status: "idle" }],
    joinable: false,
    off: null,
    error: null,
  });
  expect(list.sessions[0]?.title).toHaveLength(400);
  await live.live("Personal");
  // "Personal" does not match ORG_ID, so the call goes out without a workspace instead of failing.
  expect(daemon.takeAsked()).toEqual(["live org_crew", "live"]);

  for (const [code, key] of [
    ["off", "off"],
    ["internal", "error"],
  ] as const) {
    daemon.answers.live = () => {
      throw new Refusal(code, "Sign in first.");
    };
    expect(await live.live(null)).toMatchObject({ sessions: [], [key]: "Sign in first." });
  }
});
