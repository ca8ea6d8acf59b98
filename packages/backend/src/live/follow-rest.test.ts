import { randomUUID } from "node:crypto";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { captured, serve, startTestBackend, type TestBackend } from "../test-backend.ts";

let home: TestBackend;
let server: Awaited<ReturnType<typeof serve>>;

beforeAll(async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  home = await startTestBackend();
  server = await serve(home);
});

afterAll(async () => {
  vi.useRealTimers();
  await server.stop();
  await home.stop();
});

test("a workspace rests once it is left alone and nobody works there", async () => {
  const { backend, clock, dana } = home;
  const { ticket } = await backend.call("realtime.ticket", { channel: "workspace" }, dana);
  const stream = await fetch(`${server.url}/realtime/stream?ticket=${ticket}`);
  const frames = stream.body?.pipeThrough(new TextDecoderStream()).getReader();
  const next = async () =>
    /^event: rest\ndata: (.*)/.exec((await frames?.read())?.value ?? "")?.[1];
  const sessionId = randomUUID();
  const created = captured(dana, "quillmere.session.created", { sessionId, title: "Work" });
  const heartbeat = (state: "alive" | "gone") =>
    backend.call(
      "capture.heartbeat",
      { host: "mini", alive: [], gone: [], [state]: [sessionId] },
      dana,
    );

  vi.advanceTimersByTime(5_000);
  expect(await next()).toBe("true");
  // Neither a read nor a write that changes nothing disturbs it.
  await backend.call("sessions.list", {}, dana);
  await heartbeat("gone");
  await backend.call("log.append", { events: [created], from: "capture" }, dana);
  expect(await next()).toBe("false");
  await heartbeat("alive");
  vi.advanceTimersByTime(60_000);
  clock.now += 10 * 60_000;
  vi.advanceTimersByTime(5_000);
  expect(await next()).toBe("true");
  await frames?.cancel();
});
