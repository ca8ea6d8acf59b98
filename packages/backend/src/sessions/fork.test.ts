import { randomUUID } from "node:crypto";
import { expect, onTestFinished, test } from "vitest";
import { Backend } from "../backend.ts";
import { captured, said, serveHere, startTestBackend } from "../test-backend.ts";

const LENGTH = 1_700;

async function longSession() {
  const home = await startTestBackend();
  onTestFinished(home.stop);
  const { backend, dana } = home;
  const sessionId = randomUUID();
  const created = { sessionId, title: "Tides", agent: "claude-code" };
  const lines = Array.from({ length: LENGTH }, (_, nth) =>
    said(dana, sessionId, `Wave ${nth}`, "09:01"),
  );
  const events = [captured(dana, "quillmere.session.created", created), ...lines];
  for (let start = 0; start < events.length; start += 500) {
    const some = { events: events.slice(start, start + 500), from: "capture" as const };
    await backend.call("log.append", some, dana);
  }
  return { ...home, sessionId };
}

test("other writes get their turn while a long session is forked", async () => {
  const { backend, dana, sessionId } = await longSession();
  const done: string[] = [];
  const fork = backend.call("sessions.fork", { sessionId }, dana);
  const forked = fork.then(() => done.push("fork"));
  for (const title of ["Mend the pier", "Paint the boats"]) {
    await backend.call("items.create", { title }, dana);
    done.push(title);
  }
  await forked;
  expect(done).toEqual(["Mend the pier", "Paint the boats", "fork"]);
  const { intoSessionId } = await fork;
  const { messages } = await backend.call("terminal.tail", { sessionId: intoSessionId }, dana);
  const last = messages.slice(-600).map(({ text }) => text);
  expect(last).toEqual(last.map((_, nth) => `Wave ${LENGTH - last.length + nth}`));
});

test("a fork that was cut short is never seen", async () => {
  const { backend, clock, dana, sessionId } = await longSession();
  const fork = backend.call("sessions.fork", { sessionId }, dana).catch(() => "cut short");
  await backend.call("items.create", { title: "Mend the pier" }, dana);
  await backend.close();
  expect(await fork).toBe("cut short");
  const next = new Backend({ ports: { clock: () => clock.now }, serve: serveHere });
  const { sessions } = await next.call("sessions.list", {}, dana);
  const found = await next.call("search.universal", { query: "wave" }, dana);
  await next.close();
  expect(sessions.map(({ displayTitle }) => displayTitle)).toEqual(["Tides"]);
  expect(found.map(({ id }) => id)).toEqual([sessionId]);
});

test("a question that its source still asks is closed in the fork, also beside other calls", async () => {
  const { backend, dana, stop } = await startTestBackend();
  onTestFinished(stop);
  const sessionId = randomUUID();
  const created = { sessionId, title: "Tides", agent: "claude-code" };
  const asked = { kind: "tool_use", toolUseId: "q", name: "AskUserQuestion", input: {} } as const;
  const read = { kind: "tool_use", toolUseId: "r", name: "Read", input: {} } as const;
  const found = { kind: "tool_result", toolUseId: "r", isError: false, content: "Tides" } as const;
  const events = [
    captured(dana, "quillmere.session.created", created),
    said(dana, sessionId, "", "09:01", { blocks: [asked] }),
    said(dana, sessionId, "", "09:02", { blocks: [read] }),
    said(dana, sessionId, "", "09:03", { blocks: [found] }),
  ];
  await backend.call("log.append", { events, from: "capture" }, dana);
  const { intoSessionId } = await backend.call("sessions.fork", { sessionId }, dana);
  const { messages } = await backend.call("terminal.tail", { sessionId: intoSessionId }, dana);
  expect(messages.map(({ blocks }) => blocks)).toMatchObject([
    [{ kind: "tool_use", toolUseId: "q" }],
    [{ kind: "tool_use", toolUseId: "r" }],
    [{ kind: "tool_result", toolUseId: "r" }],
    [{ kind: "tool_result", toolUseId: "q", isError: true, content: "" }],
  ]);
});
