import { randomUUID } from "node:crypto";
import { afterAll, expect, test } from "vitest";
import { captured, startTestBackend } from "../test-backend.ts";

const home = await startTestBackend();
afterAll(() => home.stop());

test("work of a teammate bears their name, also when the reader takes part in it", async () => {
  const { backend, dana, lee } = home;
  const begun = [
    { who: dana, title: "My own" },
    { who: lee, title: "Of a teammate" },
  ].map(({ who, title }) => ({ who, title, sessionId: randomUUID() }));
  for (const { who, title, sessionId } of begun) {
    const created = { sessionId, title, agent: "claude-code" };
    const events = [captured(who, "quillmere.session.created", created)];
    await backend.call("log.append", { events, from: "capture" }, who);
    await backend.call("capture.heartbeat", { host: "mini", alive: [sessionId], gone: [] }, who);
    const message = { sessionId, text: "Mind the tests.", target: "room" } as const;
    await backend.call("terminal.postMessage", message, dana);
  }
  const { inFlight } = await backend.call("wendrel.teamState", undefined, dana);
  const names = Object.fromEntries(inFlight.map(({ title, who }) => [title, who]));
  expect(names).toEqual({ "My own": undefined, "Of a teammate": "Lee" });
});
