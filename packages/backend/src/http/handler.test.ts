import { randomUUID } from "node:crypto";
import { afterAll, beforeAll, expect, test } from "vitest";
import { captured, serve, startTestBackend, type TestBackend } from "../test-backend.ts";

let backend: TestBackend;
let server: Awaited<ReturnType<typeof serve>>;
const faults: unknown[] = [];

beforeAll(async () => {
  backend = await startTestBackend({
    teammates: () => {
      throw new Error("No file /home/dana/presence");
    },
  });
  server = await serve(backend, (error) => faults.push(error));
});

afterAll(async () => {
  await server.stop();
  await backend.stop();
});

interface Ask extends RequestInit {
  as?: string;
  workspace?: string;
  /** The same for every repeat of one write. */
  request?: string;
}

async function ask(path: string, { as = "dana", workspace, request, ...init }: Ask = {}) {
  const headers = new Headers({
    authorization: `Bearer ${as}`,
    "content-type": "application/json",
    ...(workspace && { "x-quillmere-workspace": workspace }),
    ...(request && { "x-quillmere-request": request }),
  });
  const response = await fetch(`${server.url}${path}`, { ...init, headers });
  return { status: response.status, body: await response.json() };
}

test("health is answered without credentials, everything else refuses them all alike", async () => {
  const health = await fetch(`${server.url}/trpc/health.ping`);
  expect([health.status, await health.json()]).toEqual([200, { result: { data: null } }]);
  const refused = await ask("/trpc/terminal.me,sessions.list?batch=1&input={}", { as: "nobody" });
  expect(refused.status).toBe(401);
  expect(refused.body).toEqual([
    { error: expect.objectContaining({ message: "Sign in again." }) },
    { error: expect.objectContaining({ message: "Sign in again." }) },
  ]);
});

test("a session that capture sent in shows in lists and as a conversation", async () => {
  const sessionId = randomUUID();
  const events = [
    captured(backend.dana, "quillmere.session.created", {
      sessionId,
      title: "Fix the login",
      agent: "claude-code",
    }),
    captured(
      backend.dana,
      "quillmere.session.message_posted",
      { sessionId, messageId: "m1", text: "Fix it", role: "user", origin: "transcript" },
      "09:01",
    ),
  ];
  const appended = await ask("/machine/trpc/log.append", {
    method: "POST",
    body: JSON.stringify({ events, from: "capture" }),
  });
  expect(appended.body.result.data).toEqual({ inserted: 2, duplicate: 0, refused: [] });
  const list = await ask("/trpc/sessions.list?input={}");
  expect(list.body.result.data.sessions).toContainEqual(
    expect.objectContaining({ sessionId, displayTitle: "Fix the login", humanName: "Dana" }),
  );
  const tail = await ask(`/trpc/terminal.tail?input=${JSON.stringify({ sessionId, since: null })}`);
  expect(tail.body.result.data.messages).toEqual([expect.objectContaining({ text: "Fix it" })]);
});

const sessionInput = (more: object) => JSON.stringify({ sessionId: randomUUID(), ...more });

test.each([
  {
    what: "a text that breaks a rule is refused in the rule's own words",
    path: "terminal.postMessage",
    body: sessionInput({ text: "  " }),
    status: 400,
    message: "The message is empty. Write something first.",
  },
  {
    what: "an input of another shape is no reading matter",
    path: "terminal.postMessage",
    body: "{}",
    status: 400,
    message: "That request could not be read.",
  },
  {
    what: "a body that is no JSON is refused in words",
    path: "terminal.postMessage",
    body: "{bad",
    status: 400,
    message: "That request could not be read.",
  },
  {
    what: "a body above the limit says so",
    path: "terminal.postMessage",
    body: "x".repeat(17 * 1024 * 1024),
    status: 413,
    message: "That is too large to send at once. Send less.",
  },
  {
    what: "what is not there and what may not be seen sound alike",
    path: "sessions.rename",
    body: sessionInput({ name: "Mine" }),
    status: 404,
    message: "You do not have access to this, or it does not exist.",
  },
  {
    what: "a procedure that does not exist is told in the protocol's words",
    path: "sessions.paint",
    body: "{}",
    status: 404,
    message: 'No procedure found on path "sessions.paint"',
  },
])("$what", async ({ path, body, status, message }) => {
  const refused = await ask(`/trpc/${path}`, { method: "POST", body });
  expect(refused.status).toBe(status);
  expect(refused.body.error).toEqual({
    message,
    code: expect.any(Number),
    data: { code: expect.any(String), httpStatus: status },
  });
});

test("a fault of ours goes to the log and tells the caller nothing of itself", async () => {
  const refused = await ask("/trpc/attention.queue");
  expect([refused.status, refused.body.error.message]).toEqual([
    500,
    "Quillmere could not do that. Try again in a moment.",
  ]);
  expect(JSON.stringify(refused.body)).not.toContain("/home/dana");
  expect(faults).toEqual([expect.objectContaining({ message: "No file /home/dana/presence" })]);
});

test("a workspace that the person is not in is refused by name", async () => {
  const refused = await ask("/trpc/terminal.me", { workspace: "org_other" });
  expect([refused.status, refused.body.error.data.access]).toEqual([403, "not_member"]);
});

test("a write that is sent again is done once and gets its first answer", async () => {
  const sessionId = await newSession();
  const body = JSON.stringify({ sessionId, text: "Hello", target: "room" });
  const post = (request: string) =>
    ask("/trpc/terminal.postMessage", { method: "POST", body, request });
  const [first, repeat] = await Promise.all([post("a"), post("a")]);
  expect(repeat.body).toEqual(first.body);
  expect((await post("b")).body).not.toEqual(first.body);
  const tail = await ask(`/trpc/terminal.tail?input=${JSON.stringify({ sessionId })}`);
  expect(tail.body.result.data.messages).toHaveLength(2);
});

test("queries travel in batches, and alone in a body when their input is long", async () => {
  const inputs = JSON.stringify({ 0: null, 1: { limit: 1, unknown: true } });
  const batch = await ask(`/trpc/terminal.me,sessions.list?batch=1&input=${inputs}`);
  expect(batch.body).toHaveLength(2);
  const ids = Array.from({ length: 2000 }, () => randomUUID());
  const names = await ask("/trpc/terminal.names", {
    method: "POST",
    body: JSON.stringify({ ids: [...ids, backend.lee.caller.principalId] }),
  });
  expect(Object.values(names.body.result.data)).toEqual(["Lee"]);
  const many = Array.from({ length: 5 }, () => "terminal.me").join(",");
  expect((await ask(`/trpc/${many}?batch=1`)).status).toBe(400);
});

test("a ticket opens one stream of what an agent does, with the whole state first", async () => {
  const sessionId = await newSession();
  const since = "2026-11-04T09:00:00.000Z";
  const report = (state: "thinking" | "waiting") =>
    backend.backend.call(
      "capture.activity",
      { sessionId, status: { state, since, source: "hook" } },
      backend.dana,
    );
  const alive = { host: "mini", alive: [sessionId], gone: [] };
  await backend.backend.call("capture.heartbeat", alive, backend.dana);
  await report("thinking");
  const { address, frames } = await openStream(sessionId);
  expect((await frames?.read())?.value).toContain('"state":"thinking"');
  // Somebody else's computer does not know.
  const lost = { host: "mini", alive: [], gone: [sessionId] };
  await backend.backend.call("capture.heartbeat", lost, backend.lee);
  await report("waiting");
  expect((await frames?.read())?.value).toMatch(/^event: activity\ndata: .*"state":"waiting"/);
  await frames?.cancel();
  expect((await fetch(address)).status).toBe(401);
});

test("a stream ends before it tells anything to somebody who lost access", async () => {
  const sessionId = await newSession();
  const { frames } = await openStream(sessionId, "lee");
  expect((await frames?.read())?.value).toContain('"status":null');
  const restricted = { sessionId, scope: "restricted" } as const;
  await backend.backend.call("sessions.setVisibility", restricted, backend.dana);
  const status = { state: "thinking", since: "2026-11-04T09:00:00.000Z", source: "hook" } as const;
  await backend.backend.call("capture.activity", { sessionId, status }, backend.dana);
  expect(await frames?.read()).toEqual({ done: true });
});

async function openStream(sessionId: string, as = "dana") {
  const channel = JSON.stringify({ channel: `session:${sessionId}` });
  const { body } = await ask("/trpc/realtime.ticket", { as, method: "POST", body: channel });
  const address = `${server.url}/realtime/stream?ticket=${body.result.data.ticket}&only=activity`;
  const stream = await fetch(address);
  return { address, frames: stream.body?.pipeThrough(new TextDecoderStream()).getReader() };
}

async function newSession(): Promise<string> {
  const sessionId = randomUUID();
  const created = captured(backend.dana, "quillmere.session.created", { sessionId, title: "Work" });
  await backend.backend.call("log.append", { events: [created], from: "capture" }, backend.dana);
  return sessionId;
}

test("an address that cannot be read is not found", async () => {
  expect((await fetch(`${server.url}//`)).status).toBe(404);
});
