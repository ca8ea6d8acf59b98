import { localTeamCall, type TeamActions } from "@quillmere/api-client/daemon-actions.ts";
import { registerDeviceAtLogin } from "@quillmere/api-client/device-key.ts";
import { ensureDeviceConfig } from "@quillmere/api-client/local-device.ts";
import { TeamList } from "@quillmere/daemon/team/team-list.ts";
import type { Person } from "@quillmere/hosted/directory.ts";
import { HostedService } from "@quillmere/hosted/service.ts";
import { signIn } from "@quillmere/hosted/signed-in.ts";
import { afterAll, beforeEach, expect, test, vi } from "vitest";
import { z } from "zod";
import { localCalls } from "../local-calls.ts";
import { MadeRuntime } from "../runtime/test-runtime.ts";
import { MadePerson, PATIENCE } from "../test-person.ts";

/** For steps that start a program each time. */
const EACH_SECOND = { ...PATIENCE, interval: 1_000 };
const undo: (() => unknown)[] = [];
afterAll(async () => {
  for (const step of undo.splice(0).reverse()) await step();
});

const service = await HostedService.start({ hasRelay: true });
undo.push(() => service.stop());
const accounts = ["Ana Ruiz", "Ben Ek"].map((name) => service.directory.addPerson(name));
const { orgId } = service.directory.addWorkspace("Harbor", accounts, { isLocalTeam: true });
await service.openStores();

/** Somebody's computer, which shares its one repository with the team. */
async function atWork<Kind extends MadePerson>(person: Kind, account: Person | undefined) {
  undo.push(() => person.leave());
  if (!account) throw new Error("Nobody is at work.");
  person.env.QUILLMERE_DEVICE_KEYSTORE = "file";
  ensureDeviceConfig("laptop", person.env);
  signIn(service, person.env, account);
  await registerDeviceAtLogin({ env: person.env });
  await person.tell(["team", "use", orgId]);
  await person.tell(["enable", "--local", "--share", "yes", "--workspace", orgId]);
  const { env } = person;
  return Object.assign(person, {
    team: <Name extends keyof TeamActions>(action: Name, body: TeamActions[Name]["body"]) =>
      localTeamCall(action, body, { env, workspace: orgId }),
  });
}

const [ana, ben] = await Promise.all([
  atWork(new MadeRuntime(), accounts[0]),
  atWork(new MadePerson(), accounts[1]),
]);

/** What Ben hears of a session. */
async function heard(sessionId: string) {
  const { sessions } = await ben.team("live", {});
  const rows = sessions.filter((row) => row.sessionId === sessionId);
  expect(rows).toHaveLength(1);
  return rows[0];
}

// Ana has decided nothing about Ben yet.
beforeEach(() => new TeamList("watchers", z.unknown()).change(ana.env, () => []));

test("a teammate follows a live session on another computer, steers it, and leaves", async () => {
  const session = ana.newSession();
  const { sessionId } = session;
  const hook = (name: string) =>
    ana.tell(["hook", "claude-code"], {
      input: JSON.stringify({ session_id: sessionId, cwd: ana.root, hook_event_name: name }),
    });
  session.says("Show the tides");
  await vi.waitFor(async () => {
    await hook("UserPromptSubmit");
    expect(await heard(sessionId)).toMatchObject({ state: "live" });
  }, EACH_SECOND);
  const row = await heard(sessionId);
  expect(row).toMatchObject({ person: { name: "Ana Ruiz" }, title: "Show the tides" });
  const to = row?.person.id ?? "";

  expect(await ben.team("join", { to, sessionId })).toMatchObject({ canSteer: false });
  const watching = async () => (await ben.team("watching", { sessionId, after: 0 })).watches[0];
  const texts = async () =>
    (await watching())?.events.flatMap(({ payload }) => Object(payload).text ?? []);
  await vi.waitFor(async () => expect(await texts()).toEqual(["Show the tides"]), PATIENCE);
  session.answers("The tide is low.");
  await vi.waitFor(async () => expect(await texts()).toContain("The tide is low."), PATIENCE);
  await expect(ben.team("steer", { sessionId, text: "In metres" })).rejects.toThrow(
    "Ana Ruiz's agent takes no messages from you now.",
  );

  await ana.tell(["team", "watchers", "allow", "Ben", "--steer"]);
  await vi.waitFor(async () => expect((await watching())?.canSteer).toBe(true), PATIENCE);
  const { messageId } = await ben.team("steer", { sessionId, text: " In metres, please " });
  // A hook gives up rather than hold up the agent: the message then waits for its next step.
  await vi.waitFor(async () => {
    const told = await hook("PostToolUse");
    expect(JSON.parse(told).hookSpecificOutput.additionalContext).toBe(
      `[Quillmere message ${messageId} from Ben Ek]\nIn metres, please`,
    );
  }, EACH_SECOND);
  expect(await ana.team("guests", { sessionId })).toEqual({
    guests: [{ name: "Ben Ek", state: "joined", steer: true }],
  });

  // Her computer goes away and comes back.
  await ana.tell(["local", "stop"]);
  await vi.waitFor(async () => {
    expect((await watching())?.ended).toBe("dropped");
    expect(await heard(sessionId)).toMatchObject({ state: "offline" });
  }, PATIENCE);
  await expect(ben.team("join", { to, sessionId })).rejects.toThrow(
    "None of Ana Ruiz's devices is online.",
  );
  await ana.tell(["local", "start"]);
  await vi.waitFor(async () => {
    await hook("UserPromptSubmit");
    expect(await heard(sessionId)).toMatchObject({ state: "live" });
  }, EACH_SECOND);
  expect(await ben.team("join", { to, sessionId })).toMatchObject({ canSteer: true });
  await vi.waitFor(async () => expect(await texts()).toContain("In metres, please"), PATIENCE);

  await ben.team("leave", { sessionId });
  await vi.waitFor(
    async () => expect(await ana.team("guests", { sessionId })).toEqual({ guests: [] }),
    PATIENCE,
  );
  await ana.tell(["team", "watchers", "deny", "Ben", "Ek"]);
  await expect(ben.team("join", { to, sessionId })).rejects.toThrow(
    "Ana Ruiz did not let you join this session.",
  );
  await vi.waitFor(async () => {
    expect((await ben.team("live", {})).sessions).toEqual([]);
  }, PATIENCE);
  expect(service.backendFaults).toEqual([]);
});

test("while a run stops, nobody who may steer it is told otherwise", async ({ onTestFinished }) => {
  onTestFinished(() => ana.end());
  await ana.beginWithAgent();
  await ana.tell(["team", "watchers", "allow", "Ben", "--steer"]);
  const client = localCalls(ana.env).client(orgId);
  await vi.waitFor(async () => {
    expect(await client.query("runtimes.mine")).toHaveLength(1);
  }, PATIENCE);
  const { sessionId } = await ana.send("watch the tides", client);
  await vi.waitFor(async () => {
    const row = await heard(sessionId);
    const joined = await ben.team("join", { to: row?.person.id ?? "", sessionId });
    expect(joined.canSteer).toBe(true);
  }, PATIENCE);

  await client.mutate("sessions.stop", { sessionId, idempotencyKey: "stop" });
  const rights: unknown[] = [];
  await vi.waitFor(async () => {
    const [watch] = (await ben.team("watching", { sessionId, after: 0 })).watches;
    rights.push(watch?.canSteer);
    expect(await heard(sessionId)).toMatchObject({ status: "finished" });
  }, PATIENCE);
  expect(rights).not.toContain(false);
});
