import { randomUUID } from "node:crypto";
import { expect, onTestFinished, test, vi } from "vitest";
import { captured, serve, startTestBackend } from "../test-backend.ts";

test("a computer that sleeps ends what its agent seemed to do, until it is heard again", async () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const home = await startTestBackend();
  const server = await serve(home);
  onTestFinished(async () => {
    vi.useRealTimers();
    await server.stop();
    await home.stop();
  });
  const { backend, clock, dana } = home;
  const sessionId = randomUUID();
  const created = captured(dana, "quillmere.session.created", { sessionId, title: "Work" });
  await backend.call("log.append", { events: [created], from: "capture" }, dana);
  const heartbeat = () =>
    backend.call("capture.heartbeat", { host: "mini", alive: [sessionId], gone: [] }, dana);
  const since = new Date(clock.now).toISOString();
  const status = { state: "thinking", since, source: "hook" } as const;
  const open = async () => {
    const { ticket } = await backend.call(
      "realtime.ticket",
      { channel: `session:${sessionId}` },
      dana,
    );
    const stream = await fetch(`${server.url}/realtime/stream?ticket=${ticket}&only=activity`);
    const frames = stream.body?.pipeThrough(new TextDecoderStream()).getReader();
    onTestFinished(async () => frames?.cancel());
    return async () => (await frames?.read())?.value;
  };
  const hear = () => {
    vi.advanceTimersByTime(15_000);
  };

  await heartbeat();
  await backend.call("capture.activity", { sessionId, status }, dana);
  const next = await open();
  expect(await next()).toContain('"state":"thinking"');
  clock.now += 60 * 60_000;
  hear();
  expect(await next()).toContain('"status":null');
  const opened = await open();
  let told = "";
  while (!told.includes('"status":null')) told += await opened();
  await heartbeat();
  hear();
  expect(await next()).toContain('"state":"thinking"');
});
