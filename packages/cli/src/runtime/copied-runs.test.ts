import { ensureLocalTeamWorkspace } from "@quillmere/api-client/local-workspaces.ts";
import { followActivity } from "@quillmere/daemon/team/hosting/session-activity.ts";
import {
  type ActivityFrame,
  applyActivityFrame,
  EMPTY_ACTIVITY,
} from "@quillmere/schema/activity.ts";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { localCalls } from "../local-calls.ts";
import { PATIENCE } from "../test-person.ts";
import { MadeRuntime, SentSession } from "./test-runtime.ts";

const HARBOR = "org_harbor";
const DOCKS = "org_docks";
const ana = new MadeRuntime();

beforeAll(async () => {
  await ana.beginWithAgent();
  ensureLocalTeamWorkspace({ orgId: HARBOR, name: "Harbor", userId: null }, ana.env);
  ensureLocalTeamWorkspace({ orgId: DOCKS, name: "Docks", userId: null }, ana.env);
  await ana.tell(["workspaces", "add", "personal"]);
  await ana.tell(["workspaces", "add", HARBOR]);
});
afterAll(() => ana.leave());

async function rowIn(workspace: string, { sessionId }: SentSession) {
  const { sessions } = await localCalls(ana.env).client(workspace).query("sessions.list", {});
  return sessions.find((row) => row.sessionId === sessionId);
}

test("the other workspaces of a repository keep a copy of a run, which they can only watch", async () => {
  const session = await ana.send("Change the tides");
  const { sessionId } = session;
  const harbor = localCalls(ana.env).client(HARBOR);
  const copy = new SentSession(sessionId, harbor);
  await session.answer({ tool: "Write" }, "allow_always");
  await session.answer({ tool: "Bash" }, "allow_always");
  await session.hears("The tide table is committed, and all 13 tests pass.");
  await session.say("Thank you");
  await session.hears("You said: Thank you");
  await copy.hears("You said: Thank you");

  const said = async (one: SentSession) =>
    (await one.tail()).messages.map(({ role, text, blocks }) => ({ role, text, blocks }));
  expect(await said(copy)).toEqual(await said(session));
  await vi.waitFor(async () => {
    const changes = await harbor.query("sessions.changes", { sessionId });
    expect(changes.files.map(({ path }) => path)).toEqual([
      expect.stringMatching(/tide-table\.js$/),
    ]);
    expect(changes.commits).toMatchObject([{ subject: "Show the tides as a table" }]);
  }, PATIENCE);
  expect(await harbor.query("terminal.resolveSession", { idOrPrefix: sessionId })).toMatchObject({
    title: "Change the tides",
    kind: "captured",
    reach: "none",
    isCopy: true,
  });
  expect(await rowIn(HARBOR, session)).toMatchObject({ live: true });

  await session.stop();
  await vi.waitFor(async () => {
    expect(await rowIn(HARBOR, session)).toMatchObject({ live: false, status: { state: "done" } });
  }, PATIENCE);
  expect(await rowIn(DOCKS, session)).toBeUndefined();

  expect((await ana.run(["import"])).stdout).toMatch(/^Nothing is new: .+ \(1\) were saved/);
  expect(await said(copy)).toEqual(await said(session));
  expect(
    await ana.client.query("terminal.resolveSession", { idOrPrefix: sessionId }),
  ).toMatchObject({ kind: "native" });
});

test.concurrent("the copy of a fork is named by the words that it goes on with", async () => {
  const source = await ana.send("Ropes are green");
  await source.hears("You said: Ropes are green");
  await source.stop();
  const fork = await source.fork("claude-code@quillmere");
  await fork.say("And the moon");
  await fork.hears("You said: And the moon");
  await vi.waitFor(async () => {
    expect(await rowIn(HARBOR, fork)).toMatchObject({ displayTitle: "And the moon" });
  }, PATIENCE);
  await fork.stop();
});

test.concurrent("what is said in a session that not everybody may read is copied nowhere", async () => {
  const source = await ana.send("Salaries are due");
  const { sessionId } = source;
  const copy = new SentSession(sessionId, localCalls(ana.env).client(HARBOR));
  await copy.hears("You said: Salaries are due");
  await ana.client.mutate("sessions.setVisibility", { sessionId, scope: "restricted" });
  await source.say("Ana earns most");
  await source.hears("You said: Ana earns most");
  await source.stop();
  const fork = await source.fork("claude-code@quillmere");
  await fork.say("Who earns what?");
  await fork.hears("You said: Who earns what?");
  await fork.stop();
  // Whatever capture copies arrives in order.
  const next = await ana.send("Sweep the pier");
  await vi.waitFor(async () => {
    expect(await rowIn(HARBOR, next)).toBeDefined();
  }, PATIENCE);
  expect(await rowIn(HARBOR, fork)).toBeUndefined();
  expect(JSON.stringify(await copy.tail())).not.toContain("Ana earns most");
  await vi.waitFor(async () => {
    expect(await rowIn(HARBOR, source)).toMatchObject({ live: false });
  }, PATIENCE);
  await next.stop();
});

test.concurrent("a run that was killed does nothing more, and its copy ends, too", async () => {
  const session = await ana.send("Please watch the water");
  const channel = `session:${session.sessionId}`;
  const { ticket } = await ana.client.mutate("realtime.ticket", { channel });
  let seen = EMPTY_ACTIVITY;
  const onFrame = (frame: ActivityFrame) => {
    seen = applyActivityFrame(seen, frame);
  };
  const watch = new AbortController();
  const { signal } = watch;
  followActivity({ env: ana.env, ticket, signal, onFrame }).catch(() => {});
  await vi.waitFor(async () => {
    expect(await rowIn(HARBOR, session)).toMatchObject({ live: true });
  }, PATIENCE);
  const started = await session.event("run_started");
  process.kill(Number(Object(started?.placement).pid), "SIGKILL");
  await vi.waitFor(async () => {
    const ended = { attributes: { endedReason: "process_gone" } };
    expect(await rowIn(HARBOR, session)).toMatchObject({ live: false, ...ended });
  }, PATIENCE);
  expect(seen).toMatchObject({ status: { state: "idle" }, draft: null });
  watch.abort();
});
