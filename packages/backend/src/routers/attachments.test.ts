/*
 * Checks through a running test backend who can read an uploaded file by its hash. A file opens
 * through a session that cites it, to those who can open that session, and citing somebody else's
 * hash gives no access unless the file was yours to read before. The last test covers the size
 * limit. The tests share one backend, started before the first and stopped after the last, so
 * sessions get random ids.
 */
import { randomUUID } from "node:crypto";
import type { NewEvent } from "@quillmere/schema/procedures/machine/log.ts";
import { afterAll, beforeAll, expect, test } from "vitest";
import { appendEvents } from "../store/append.ts";
import { checkedEvent } from "../store/checked-event.ts";
import { openDatabase } from "../store/sql.ts";
import { captured, startTestBackend, type TestBackend } from "../test-backend.ts";

let home: TestBackend;

beforeAll(async () => {
  home = await startTestBackend();
});

afterAll(() => home.stop());

test("a picture is read by those who see a message that cites it, and by nobody else", async () => {
  const { backend, dana, lee } = home;
  const [sessionId, other] = [randomUUID(), randomUUID()];
  const events = [sessionId, other].map((id) =>
    captured(dana, "quillmere.session.created", { sessionId: id, title: "Work", agent: "codex" }),
  );
  await backend.call("log.append", { events, from: "capture" }, dana);

  // The `]` would end a citation such as `[Image #1: ...]` early, so the location is expected with
  // `_` in its place.
  const picture = { name: "a]b.png", mediaType: "image/png", base64: "AAEC" };
  const { location } = await backend.call("attachments.upload", picture, dana);
  expect(location).toMatch(/^attachment:[0-9a-f]{64}\/a_b\.png$/);
  // `attachment:` takes 11 characters and the hash 64, so the hash runs from 11 up to 75.
  const sha256 = location.slice(11, 75);
  const read = (id: string, person = dana) =>
    backend.call("attachments.read", { sessionId: id, sha256 }, person);
  // Uploading is not enough, even for the uploader: until a message cites the picture, the session
  // does not open it.
  expect(await read(sessionId)).toBeNull();

  // The first bracket looks like a citation but holds a plain path, so it must not hide the image
  // that follows.
  const text = `Look, not in [File #1: src/]\n\n[Image #1: ${location}]`;
  await backend.call("terminal.postMessage", { sessionId, text, target: "room" }, dana);
  expect(await read(sessionId, lee)).toEqual({ mediaType: "image/png", base64: "AAEC" });
  expect(await read(other)).toBeNull();
  await backend.call("sessions.setVisibility", { sessionId, scope: "restricted" }, dana);
  await expect(read(sessionId, lee)).rejects.toMatchObject({ code: "NOT_FOUND" });
});

test("a file's hash opens it only with those who brought the file or can read it already", async () => {
  const { backend, dana, lee, file } = home;
  // `run_requested` asks that the machine is the asker's, so it is registered by lee, who starts
  // the runs.
  const runtimeId = "rt_leesmachine1";
  const runtime = { name: "mini", host: "mini.local", platform: "linux", harnesses: [] };
  const machine = { ...runtime, runtimeId, repositories: ["acme/app"], accepting: true };
  await backend.call("runtimes.register", { workspaceId: randomUUID(), ...machine }, lee);
  const tell = (events: NewEvent[], person = lee) =>
    backend.call("log.append", { events, from: "runtime" }, person);
  const newSession = async (person = lee) => {
    const sessionId = randomUUID();
    await tell(
      [captured(person, "quillmere.session.created", { sessionId, title: "Work" })],
      person,
    );
    return sessionId;
  };
  const upload = async (base64: string, person: typeof lee) => {
    const plan = { name: "plan.txt", mediaType: "text/plain", base64 };
    return `[File #1: ${(await backend.call("attachments.upload", plan, person)).location}]`;
  };
  const post = (sessionId: string, text: string, person = lee, target: "room" | "agent" = "room") =>
    backend.call("terminal.postMessage", { sessionId, text, target }, person);
  const reads = async (sessionId: string, text: string, person = lee) => {
    const [sha256 = ""] = /[0-9a-f]{64}/.exec(text) ?? [];
    return (await backend.call("attachments.read", { sessionId, sha256 }, person)) !== null;
  };
  const run = async (prompt: string) => {
    const target = { kind: "runtime", runtimeId } as const;
    const draft = { harness: "codex", target, prompt, idempotencyKey: randomUUID() };
    return (await backend.call("sessions.dispatch", draft, lee)).sessionId;
  };
  // Only builds the event, so that it can go through `log.append` or straight into the store.
  const asked = (person: typeof lee, sessionId: string, prompt: string) => {
    const request = { sessionId, requestId: "1", runtimeId, harness: "codex", prompt };
    const repository = { fullName: "acme/app" };
    return captured(person, "quillmere.session.run_requested", { ...request, repository });
  };
  const ways: Record<string, (text: string) => Promise<string>> = {
    "a message": async (text) => {
      const sessionId = await newSession();
      await post(sessionId, text);
      return sessionId;
    },
    "a run": run,
    "a run that goes on": async (text) => {
      // The first prompt cites nothing; the file comes in by a message to the agent after that run
      // has ended.
      const sessionId = await run("Begin");
      const ids = { sessionId, runId: sessionId };
      const placement = {
        kind: "local",
        host: "mini",
        pid: 7,
        supervisorId: "s",
        cwd: "/",
      } as const;
      const how = {
        tier: "local",
        provider: "mini",
        harness: "codex",
        leaseTtlMs: 20_000,
      } as const;
      await tell([
        captured(lee, "quillmere.session.run_started", { ...ids, ...how, placement }),
        captured(lee, "quillmere.session.run_ended", { ...ids, reason: "stopped" }, "09:01"),
      ]);
      await post(sessionId, text, lee, "agent");
      return sessionId;
    },
    "a request from elsewhere": async (prompt) => {
      const sessionId = await newSession();
      await tell([asked(lee, sessionId, prompt)]);
      return sessionId;
    },
  };

  const [fresh, old, draft] = [
    await upload("TmV3", dana),
    await upload("T2xk", dana),
    await upload("RHJhZnQ=", dana),
  ];
  const secret = await newSession(dana);
  await backend.call("sessions.setVisibility", { sessionId: secret, scope: "restricted" }, dana);
  await post(secret, `${fresh} ${old}`, dana);
  // An earlier version noted less, and one of its files still waits in a draft.
  const earlier = await newSession(dana);
  const request = checkedEvent(asked(dana, earlier, old), home.workspace, home.clock.now);
  const store = openDatabase(file, "write");
  // `instr` is above zero just for the hash within `fresh`, so its row stays while those of `old`
  // and `draft` go.
  store.sql.run`DELETE FROM brought_files WHERE NOT instr(${fresh}, sha256)`;
  if ("event" in request) appendEvents(store.sql, [request.event]);
  store.close();
  // `old` now has no row in `brought_files`, yet dana still opens it through the stored request
  // that cites it.
  expect(await reads(earlier, old, dana)).toBe(true);
  // Closed to lee before the tries below, or this session would give lee a way to `old`.
  await backend.call("sessions.setVisibility", { sessionId: earlier, scope: "restricted" }, dana);
  await post(secret, draft, dana);
  for (const text of [fresh, old, draft]) expect(await reads(secret, text, dana)).toBe(true);

  // Lee cites each of dana's three files in each of the four ways, 12 tries in all, and a way is
  // named once if it opened at least one.
  const opening = async () => {
    const names = new Set<string>();
    for (const [name, cite] of Object.entries(ways)) {
      for (const text of [fresh, old, draft]) {
        if (await reads(await cite(text), text)) names.add(name);
      }
    }
    return [...names];
  };
  // Dana's sessions that cite these files are restricted, so knowing a hash gets lee nothing.
  expect(await opening()).toEqual([]);
  // Who has the same file needs nobody's leave.
  const own = await upload("TmV3", lee);
  expect(await reads((await ways["a message"]?.(own)) ?? "", own)).toBe(true);
  await backend.call("sessions.setVisibility", { sessionId: secret, scope: "workspace" }, dana);
  // With `secret` open to the workspace lee can read the files there, so citing them carries that
  // on. A request told through `log.append` still opens none, not even `fresh`, whose content lee
  // has uploaded too.
  expect(await opening()).toEqual(["a message", "a run", "a run that goes on"]);
});

test("a file over 10 MB is refused in a sentence", async () => {
  // One byte more than 10 × 1024 × 1024 = 10,485,760, the smallest size that has to be refused.
  const base64 = Buffer.alloc(10 * 1024 * 1024 + 1).toString("base64");
  const file = { name: "a.txt", mediaType: "", base64 };
  await expect(home.backend.call("attachments.upload", file, home.dana)).rejects.toThrow(
    "That file is larger than 10 MB.",
  );
});
