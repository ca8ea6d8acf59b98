import { randomUUID } from "node:crypto";
import type { NewEvent } from "@quillmere/schema/procedures/machine/log.ts";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { messagesWait } from "../sessions/waiting-messages.ts";
import { captured, said, startTestBackend, type TestBackend } from "../test-backend.ts";

let home: TestBackend;
let sessionId: string;

beforeAll(async () => {
  home = await startTestBackend();
});

beforeEach(async () => {
  sessionId = randomUUID();
  await append(created(sessionId, "claude-code"));
});

afterAll(() => home.stop());

function created(id: string, agent: string): NewEvent {
  return captured(home.dana, "quillmere.session.created", { sessionId: id, title: "Work", agent });
}

function append(...events: NewEvent[]) {
  return home.backend.call("log.append", { events, from: "capture" }, home.dana);
}

function tail(since: string | null) {
  return home.backend.call("terminal.tail", { sessionId, since }, home.dana);
}

function page(cursors: { since?: string; before?: string; around?: string } = {}) {
  return home.backend.call("terminal.page", { sessionId, ...cursors }, home.dana);
}

const textsOf = ({ messages }: { messages: { text: string }[] }) =>
  messages.map(({ text }) => text);

test("a tail goes on behind its cursor, and still brings a message that arrives late", async () => {
  await append(said(home.dana, sessionId, "one", "09:10"));
  const first = await tail(null);
  expect(textsOf(first)).toEqual(["one"]);
  expect(await tail(first.cursor)).toMatchObject({ messages: [], cursor: first.cursor });
  await append(said(home.dana, sessionId, "earlier", "09:05"));
  expect(textsOf(await tail(first.cursor))).toEqual(["earlier"]);
});

test("a cursor of a log that was replaced starts again, in place of waiting for its number", async () => {
  await append(said(home.dana, sessionId, "one", "09:10"));
  expect(textsOf(await tail("900000000"))).toEqual(["one"]);
});

test("pages go back through a long session, and the newest tells how its run stands", async () => {
  const runId = "run-1";
  const started = captured(home.dana, "quillmere.session.run_started", {
    sessionId,
    runId,
    tier: "local",
    provider: "local-supervisor",
    placement: { kind: "local", host: "mini", pid: 7, supervisorId: "s", cwd: "/app" },
    harness: "codex",
    leaseTtlMs: 60_000,
  });
  const asked = captured(home.dana, "quillmere.session.permission_requested", {
    sessionId,
    runId,
    harness: "codex",
    requestId: "ask",
    tool: "shell",
    options: [{ id: "yes", label: "Yes", kind: "allow_once" }],
  });
  const numbers = Array.from({ length: 450 }, (_, number) => String(number));
  await append(started, asked, ...numbers.map((text) => said(home.dana, sessionId, text, "09:10")));

  const newest = await page();
  expect(textsOf(newest)).toEqual(numbers.slice(250));
  expect(newest.runEvents.map(({ type }) => type)).toEqual([
    "quillmere.session.run_started",
    "quillmere.session.permission_requested",
  ]);
  const older = await page({ before: newest.olderCursor ?? "" });
  expect(textsOf(older)).toEqual(numbers.slice(50, 250));
  const oldest = await page({ before: older.olderCursor ?? "" });
  expect([textsOf(oldest), oldest.olderCursor]).toEqual([numbers.slice(0, 50), null]);

  await append(said(home.dana, sessionId, "new", "09:11"));
  const next = await page({ since: newest.cursor ?? "" });
  expect([textsOf(next), next.reset]).toEqual([["new"], false]);
  expect(await page({ since: "from another store" })).toMatchObject({ reset: true });
});

test("a page around an old message leads there, and on to the newest", async () => {
  const messages = Array.from({ length: 450 }, (_, number) =>
    said(home.dana, sessionId, String(number), "09:10"),
  );
  await append(...messages);
  const numbers = messages.map((_, number) => String(number));
  const around = await page({ around: messages[220]?.id });
  expect(textsOf(around)).toEqual(numbers.slice(20, 420));
  expect(textsOf(await page({ before: around.olderCursor ?? "" }))).toEqual(numbers.slice(0, 20));
  expect(textsOf(await tail(around.cursor))).toEqual(numbers.slice(420));
  expect(textsOf(await page({ around: "gone" }))).toEqual(numbers.slice(250));
});

test("an ending stands until the agent is at work again; a person's words don't wake it", async () => {
  const ended = captured(
    home.dana,
    "quillmere.session.ended",
    { sessionId, reason: "exit" },
    "09:20",
  );
  await append(
    ended,
    said(home.dana, sessionId, "Thanks", "09:21", { origin: "chat", role: "user" }),
  );
  expect((await tail(null)).ended).toEqual({
    occurredAt: "2026-11-04T09:20:00.000Z",
    reason: "exit",
  });
  await append(said(home.dana, sessionId, "Back at it", "09:22"));
  expect((await tail(null)).ended).toBeNull();
});

test("a clipped tool input that was restored is sent whole", async () => {
  const call = { kind: "tool_use", toolUseId: "t1", name: "Write" } as const;
  const clipped = said(home.dana, sessionId, "", "09:10", {
    blocks: [{ ...call, input: '{"file', truncated: true }],
  });
  const input = { file_path: "/app/a.ts", content: "whole" };
  const restored = captured(home.dana, "quillmere.session.tool_input_restored", {
    sessionId,
    toolUseId: "t1",
    name: "Write",
    restores: clipped.id,
    input,
    source: "transcript",
  });
  await append(clipped, restored);
  expect((await tail(null)).messages[0]?.blocks).toEqual([{ ...call, input }]);
});

test("a beginning names a session only while it names one", async () => {
  const twin = `${sessionId.slice(0, 8)}${randomUUID().slice(8)}`;
  const resolve = (idOrPrefix: string) =>
    home.backend.call("terminal.resolveSession", { idOrPrefix }, home.dana);
  expect(await resolve(sessionId.slice(0, 6))).toMatchObject({ sessionId, kind: "captured" });
  await append(created(twin, "codex@quillmere"));
  expect(await resolve(twin)).toMatchObject({ sessionId: twin, kind: "native" });
  await expect(resolve(sessionId.slice(0, 8))).rejects.toThrow(
    "More than one session begins like that.",
  );
  await expect(resolve(sessionId.slice(0, 5))).rejects.toMatchObject({ code: "NOT_FOUND" });
});

test("messages wait for a hook, come once, and wait again when nobody confirms them", async () => {
  const { backend, clock, dana, lee } = home;
  const send = (text: string) => backend.call("terminal.postMessage", { sessionId, text }, lee);
  await expect(send("Hi")).rejects.toThrow(
    "Nothing is running this session. Write to the room instead.",
  );
  await append(
    captured(dana, "quillmere.session.steering_enabled", {
      sessionId,
      harness: "claude-code",
      via: ["stop", "prompt"],
    }),
  );
  await backend.call("capture.heartbeat", { host: "mini", alive: [sessionId], gone: [] }, dana);
  const { messageId } = await send("Look at @Dana's file");
  const handover = { sessionId, via: "stop", harness: "claude-code" } as const;
  const waits = async () => messagesWait((await backend.contextFor(dana)).sql, clock.now);
  expect(await waits()).toBe(true);
  const take = async () =>
    (await backend.call("capture.takeMessages", handover, dana)).messages.map(
      ({ text, senderName }) => [text, senderName],
    );
  expect(await take()).toEqual([["Look at @Dana's file", "Lee"]]);
  expect(await take()).toEqual([]);
  clock.now += 11_000;
  expect(await take()).toHaveLength(1);
  await backend.call("capture.handed", { ...handover, messageIds: [messageId] }, dana);
  clock.now += 11_000;
  expect([await take(), await waits()]).toEqual([[], false]);
  expect((await tail(null)).deliveries).toEqual([
    expect.objectContaining({ messageId, via: "stop" }),
  ]);

  const doc = await backend.call("docs.create", { title: "Tides" }, lee);
  const attachment = { sessionId, docEntityId: doc.entityId, mode: "always" } as const;
  expect(await backend.call("sessions.attachDoc", attachment, lee)).toMatchObject({
    delivery: "now",
  });
  expect([await take(), await waits()]).toEqual([[], true]);
  const step = { ...handover, via: "step" } as const;
  const [handed, ...others] = (await backend.call("capture.takeMessages", step, dana)).messages;
  expect(others).toEqual([]);
  expect(handed).toMatchObject({ senderName: "Lee", doc: { title: "Tides", mode: "always" } });
  const messageIds = [handed?.messageId ?? ""];
  await backend.call("capture.handed", { ...step, messageIds }, dana);
  expect(await waits()).toBe(false);

  await send("Never mind");
  await append(
    captured(dana, "quillmere.session.steering_revoked", { sessionId, cause: "disabled" }, "10:00"),
  );
  expect(await take()).toEqual([]);
  await expect(send("Hello?")).rejects.toThrow("does not take messages for its agent any more");
  const wrapped = { sessionId, harness: "claude-code", terminalId: randomUUID() };
  await append(captured(dana, "quillmere.session.terminal_attached", wrapped, "10:01"));
  await expect(send("Anybody?")).rejects.toThrow("does not take messages for its agent any more");
});
