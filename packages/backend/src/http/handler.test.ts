import { randomUUID } from "node:crypto";
import { afterEach, beforeEach, expect, test } from "vitest";
import { captured, serve, startTestBackend, type TestBackend } from "../test-backend.ts";

let backend: TestBackend;
let server: Awaited<ReturnType<typeof serve>>;

beforeEach(async () => {
  backend = await startTestBackend();
  server = await serve(backend);
});

afterEach(async () => {
  await server.stop();
  await backend.stop();
});

async function ask(path: string, { as = "dana", ...init }: RequestInit & { as?: string } = {}) {
  const response = await fetch(`${server.url}${path}`, {
    ...init,
    headers: { authorization: `Bearer ${as}`, "content-type": "application/json", ...init.headers },
  });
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
  expect(list.body.result.data.sessions).toEqual([
    expect.objectContaining({ sessionId, displayTitle: "Fix the login", humanName: "Dana" }),
  ]);
  const tail = await ask(`/trpc/terminal.tail?input=${JSON.stringify({ sessionId, since: null })}`);
  expect(tail.body.result.data.messages).toEqual([expect.objectContaining({ text: "Fix it" })]);
});
