import { randomUUID } from "node:crypto";
import { readdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { EventType, PayloadOf } from "@quillmere/schema/events/types.ts";
import { afterAll, beforeAll, expect, test } from "vitest";
import { captured, startTestBackend, type TestBackend } from "../test-backend.ts";

const runtimeId = "rt_danasmachine1";
const KEY = `ghp_${"a1B2".repeat(9)}`;

let home: TestBackend;

beforeAll(async () => {
  home = await startTestBackend();
});

afterAll(() => home.stop());

test("an agent gets secrets as they were typed, and the store keeps them no longer than that", async () => {
  const { backend, dana, workspace } = home;
  const machine = { runtimeId, name: "mini", host: "mini", platform: "linux", accepting: true };
  const { workspaceId } = workspace;
  const able = { workspaceId, repositories: ["acme/app"], harnesses: [] };
  await backend.call("runtimes.register", { ...machine, ...able }, dana);
  const prompt = `Push with ${KEY}.`;
  const target = { kind: "runtime", runtimeId } as const;
  const run = { prompt, harness: "codex", target, idempotencyKey: "a" };
  const { sessionId } = await backend.call("sessions.dispatch", run, dana);
  const { sessions } = await backend.call("sessions.list", { limit: 1 }, dana);
  expect(sessions[0]?.displayTitle).toBe("Push with [REDACTED_TOKEN].");

  // Its machine was off, and asks twice.
  const ask = () => backend.call("runtimes.poll", { runtimeId, accepting: true, runs: [] }, dana);
  await ask();
  expect((await ask()).requests).toMatchObject([{ payload: { prompt } }]);
  const runId = randomUUID();
  await tell("quillmere.session.run_started", {
    sessionId,
    runId,
    tier: "local",
    provider: "local-supervisor",
    harness: "codex",
    leaseTtlMs: 60_000,
    placement: { kind: "local", host: "mini", pid: 1, supervisorId: runId, cwd: "/app" },
  });
  expect(storeHasKey()).toBe(false);

  let after: string | null = null;
  const hear = async () => {
    const work = await backend.call("runtimes.poll", { runtimeId, runs: [runId], after }, dana);
    after = work.cursor;
    return work;
  };
  await hear();
  const text = `Or with ${KEY}`;
  const message = { sessionId, text, target: "agent" } as const;
  const { messageId } = await backend.call("sessions.postMessage", message, dana);
  const { messages } = await hear();
  expect(messages).toMatchObject([{ payload: { text } }]);
  const receipt = { sessionId, messageId, messageEventId: messages[0]?.id ?? "" };
  const heard = { senderPrincipalId: null, via: "step", harness: "codex" } as const;
  await tell("quillmere.session.message_delivered", { ...receipt, ...heard });
  expect(storeHasKey()).toBe(false);

  await backend.call("sessions.postMessage", message, dana);
  await tell("quillmere.session.steering_revoked", { sessionId, cause: "disabled" });
  expect(storeHasKey()).toBe(false);

  await backend.call("sessions.postMessage", message, dana);
  await backend.call("sessions.postMessage", { ...message, text: "/clear" }, dana);
  expect(storeHasKey()).toBe(false);

  const question = { question: "Which key?", options: [] };
  const asked = { sessionId, runId, harness: "codex", requestId: "q", tool: "ask" };
  const options = [{ id: "yes", label: "Yes", kind: "allow_once" as const }];
  await tell("quillmere.session.permission_requested", {
    ...asked,
    options,
    questions: [question],
  });
  const answers = { "Which key?": KEY };
  const answer = { sessionId, requestId: "q", optionId: "answer", answers };
  await backend.call("sessions.answerPermission", answer, dana);
  await backend.call("sessions.answerPermission", answer, dana);
  expect((await hear()).answers).toMatchObject([{ payload: { answers } }]);
  await hear();
  expect(storeHasKey()).toBe(false);
});

function tell<Type extends EventType>(type: Type, payload: Omit<PayloadOf<Type>, "workspaceId">) {
  const { backend, dana } = home;
  const events = [captured(dana, type, payload)];
  return backend.call("log.append", { events, from: "runtime" }, dana);
}

function storeHasKey(): boolean {
  const folder = dirname(home.file);
  return readdirSync(folder).some((name) => readFileSync(join(folder, name)).includes(KEY));
}
