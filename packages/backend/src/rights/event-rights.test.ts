import { randomUUID } from "node:crypto";
import { EVENT_TYPES, type EventType, payloadSchemaOf } from "@quillmere/schema/events/types.ts";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { Admission } from "../backend.ts";
import { Refusal } from "../refusal.ts";
import { PROCEDURES } from "../routers/procedures.ts";
import { APPEND } from "../routers/store.ts";
import { captured, member, said, startTestBackend, type TestBackend } from "../test-backend.ts";
import { madeInput } from "../test-input.ts";

const runtimeId = "rt_anasmachine1";
const repository = { fullName: "acme/app" };
const target = { kind: "runtime", runtimeId } as const;
const ELSEWHERE: string = randomUUID();

let home: TestBackend;
/** Hers are the machine, the session that runs on it, the memory and the issue. */
let ana: Admission;
/** Ana let him into the session. */
let ben: Admission;
/** An admin let her into it: she reads it. */
let cleo: Admission;
let eve: Admission;

let sessionId: string;
let itemId: string;
let memoryId: string;

beforeEach(async () => {
  home = await startTestBackend();
  const { backend, dana } = home;
  const workspace = { ...home.workspace, side: "hosted" } as const;
  const person = (name: string) => {
    return { ...dana, workspace, caller: { ...member(name), isAdmin: false } };
  };
  [ana, ben, cleo, eve] = [person("Ana"), person("Ben"), person("Cleo"), person("Eve")];
  const machine = { name: "mini", host: "mini", platform: "linux", accepting: true, harnesses: [] };
  const place = { workspaceId: workspace.workspaceId, repositories: [repository.fullName] };
  await backend.call("runtimes.register", { ...machine, ...place, runtimeId }, ana);
  const run = { prompt: "Count the tides", harness: "codex", repository, target };
  ({ sessionId } = await backend.call("sessions.dispatch", { ...run, idempotencyKey: "1" }, ana));
  ({ entityId: itemId } = await backend.call("items.create", { title: "Tides" }, ana));
  await act(ana, "quillmere.item.visibility_set", { itemId, scope: "restricted" });
  const input = { statement: "The tide turns at noon", sessionId };
  const remembered = await backend.call("tools.invoke", { name: "remember", input }, ana);
  memoryId = Object(remembered).output.eventId;
  const runId = randomUUID();
  const of = { sessionId, runId, harness: "codex" };
  const placement = { kind: "local", host: "mini", pid: 1, supervisorId: "1", cwd: "/" } as const;
  const started = {
    ...of,
    tier: "local",
    provider: "test",
    placement,
    leaseTtlMs: 60_000,
  } as const;
  const options = [{ id: "yes", label: "Yes", kind: "allow_once" as const }];
  const asked = { ...of, requestId: "ask", tool: "shell", options };
  const events = [
    captured(ana, "quillmere.session.run_started", { ...started, repository }),
    captured(ana, "quillmere.session.permission_requested", asked),
  ];
  await backend.call("log.append", { events, from: "runtime" }, ana);
  await backend.call("sessions.setVisibility", { sessionId, scope: "restricted" }, ana);
  const letIn = (who: Admission, by: Admission) =>
    backend.call("sessions.grantAccess", { sessionId, ...who.caller }, by);
  await letIn(ben, ana);
  await letIn(cleo, { ...dana, workspace });
});

afterEach(() => home.stop());

/** What fits no other type, or would end what the next event is about. */
const EXTRAS: { readonly [Type in EventType]?: object } = {
  "quillmere.session.handed_off": { to: { principalId: ELSEWHERE, deviceId: randomUUID() } },
  "quillmere.session.message_posted": { origin: "chat", target: "agent" },
  "quillmere.session.visibility_set": { scope: "restricted" },
  "quillmere.item.visibility_set": { scope: "restricted" },
  "quillmere.doc.issue_linked": { ref: "W-5" },
  "quillmere.relay.endpoint_set": { url: "wss://relay.example" },
};

/** An event of this type that touches all it can of what is Ana's. */
function payloadOf(type: EventType, inSession = sessionId): object {
  const ofAna = { runtimeId, itemId, memoryId, supersedes: memoryId, citations: [memoryId] };
  const { principalId } = ana.caller;
  const named = {
    ...ofAna,
    sessionId: inSession,
    fromSessionId: sessionId,
    rootSessionId: sessionId,
    memoryKind: "remembered",
    principalId,
    intoPrincipalId: principalId,
    url: "https://acme.example",
  };
  const codes = [40, 43, 64].map((length) => "a".repeat(length));
  const ref = `refs/quillmere/sessions/${ELSEWHERE}`;
  const words = [
    ELSEWHERE,
    "2026-11-04T09:00:00.000Z",
    "word",
    "Word",
    "acme/app",
    "W",
    "W-5",
    ref,
    "https://acme.example",
  ];
  const schema = payloadSchemaOf(type);
  const made = [true, false].map((isWhole) => ({
    ...Object(madeInput(schema, { named, words: [...words, ...codes], isWhole })),
    ...EXTRAS[type],
  }));
  return made.find((payload) => schema.safeParse(payload).success) ?? expect.fail(type);
}

/** As procedures write it. */
async function act(who: Admission, type: EventType, payload: object): Promise<void> {
  const { store, workspace, caller, now } = await home.backend.contextFor(who);
  const input = { type, payload, options: { sessionId } };
  await store.perform({ path: APPEND, input, workspace, caller, now });
}

async function mayDo(type: EventType, who: Admission): Promise<boolean> {
  return act(who, type, payloadOf(type)).then(
    () => true,
    (error) => {
      if (error instanceof Refusal) return false;
      throw error;
    },
  );
}

test("each type of event is written by those who may do what it says, and by nobody else", async () => {
  const written = new Set<string>();
  /** What this person may do and nobody before them. */
  const gains = async (who: Admission) => {
    const gained: string[] = [];
    for (const type of EVENT_TYPES) {
      if (!written.has(type) && (await mayDo(type, who))) gained.push(type);
    }
    for (const type of gained) written.add(type);
    return gained.map((type) => type.replace("quillmere.", ""));
  };
  const isPersonal = (type: string) => /^(git\.|session|item|memory|person|device)/.test(type);
  expect((await gains(eve)).filter(isPersonal)).toEqual([
    "session.doc_detached",
    "item.share_changed",
    "memory.strategy_set",
    "memory.rederivation_requested",
    "memory.backfill_requested",
    "memory.source_connected",
  ]);
  expect(await gains(cleo)).toEqual([
    "session.sent_to_inbox",
    "session.project_set",
    "session.team_set",
  ]);
  expect(await gains(ben)).toEqual([
    "session.interrupted",
    "session.message_posted",
    "session.command_issued",
    "session.run_declined",
    "session.stop_requested",
    "session.permission_resolved",
    "session.doc_attached",
  ]);
  await gains(ana);
  expect(await gains({ ...ana, caller: { ...ana.caller, isAdmin: true } })).toEqual([
    "team.policy_set",
    "memory.source_disconnected",
    "memory.source_visibility_set",
    "memory.source_access_granted",
    "memory.import_retired",
    "model.spend_limit_set",
    "model.credential_stored",
    "model.credential_removed",
    "model.source_set",
    "workspace.renamed",
    "workspace.issue_prefix_set",
    "workspace.image_set",
    "relation.changed",
    "principal.merged",
    "relay.credential_created",
    "relay.credential_revoked",
    "relay.endpoint_set",
  ]);
  expect(written.size).toBe(EVENT_TYPES.length);
});

/** What reached Ana's machine, and how her session and her memories stand. */
async function standingOfAna() {
  const { backend } = home;
  const poll = { runtimeId, accepting: true, runs: [], after: "1" };
  const { cursor: _, ...mail } = await backend.call("runtimes.poll", poll, ana);
  const { events } = await backend.call("log.read", { sessionId }, ana);
  return { mail, events, memories: await backend.call("memory.review", undefined, ana) };
}

test("no machine tells of what is somebody else's, in whichever session", async () => {
  const { backend } = home;
  const tell = (who: Admission, inSession: string) => {
    const events = EVENT_TYPES.map((type) => {
      const event = said(who, inSession, "", "09:01");
      return { ...event, type, sessionId: inSession, payload: payloadOf(type, inSession) };
    });
    return backend.call("log.append", { events, from: "runtime" }, who);
  };
  const before = await standingOfAna();
  for (const who of [eve, cleo, ben]) {
    expect(await tell(who, sessionId)).toMatchObject({ inserted: 0 });
    await tell(who, randomUUID());
  }
  expect(await standingOfAna()).toEqual(before);
  expect((await tell(ana, sessionId)).inserted).toBeGreaterThan(50);
});

test("answers are offered to those who may give them", async () => {
  const offeredTo = async (who: Admission) => {
    const { sections } = await home.backend.call("attention.queue", { scope: "team" }, who);
    const rows = sections.flatMap(({ groups }) => groups.flatMap((group) => group.rows));
    return rows.map(({ permission }) => permission?.options.length);
  };
  expect([await offeredTo(cleo), await offeredTo(ben)]).toEqual([[0], [1]]);
});

test("no procedure lets a reader command an agent or change a memory", async () => {
  const { backend } = home;
  const input = { eventId: memoryId, statement: "It never turns", supersedes: memoryId };
  const named = {
    ...{ sessionId, entityId: itemId, requestId: "ask", optionId: "yes", id: memoryId, runtimeId },
    ...{ harness: "codex", repository, input },
  };
  /** Calls every procedure that writes, with all that belongs to Ana. */
  const tryAll = async (who: Admission) => {
    for (const [path, { kind, input: schema }] of PROCEDURES) {
      if (kind === "query") continue;
      for (const more of [{}, { target }, { name: "forget" }, { name: "remember" }]) {
        for (const isWhole of [true, false]) {
          const words = ["word", ELSEWHERE, runtimeId];
          const given = madeInput(schema, { named: { ...named, ...more }, words, isWhole });
          await backend.perform(path, given, who).catch(() => undefined);
        }
      }
    }
    const { mail, memories } = await standingOfAna();
    const reached = Object.entries(mail).filter(([, events]) => events.length > 0);
    return { reached: reached.map(([name]) => name), memories: memories.memories.length };
  };
  const isUntouched = { reached: ["requests"], memories: 1 };
  expect(await tryAll(eve)).toEqual(isUntouched);
  expect(await tryAll(cleo)).toEqual(isUntouched);
  const reached = ["requests", "stops", "answers", "messages"];
  expect(await tryAll(ben)).toEqual({ reached, memories: 1 });
});
