import { randomUUID } from "node:crypto";
import { afterAll, beforeAll, expect, test } from "vitest";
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

  const picture = { name: "a]b.png", mediaType: "image/png", base64: "AAEC" };
  const { location } = await backend.call("attachments.upload", picture, dana);
  expect(location).toMatch(/^attachment:[0-9a-f]{64}\/a_b\.png$/);
  const sha256 = location.slice(11, 75);
  const read = (id: string, person = dana) =>
    backend.call("attachments.read", { sessionId: id, sha256 }, person);
  expect(await read(sessionId)).toBeNull();

  const text = `Look\n\n[Image #1: ${location}]`;
  await backend.call("terminal.postMessage", { sessionId, text, target: "room" }, dana);
  expect(await read(sessionId, lee)).toEqual({ mediaType: "image/png", base64: "AAEC" });
  expect(await read(other)).toBeNull();
  await backend.call("sessions.setVisibility", { sessionId, scope: "restricted" }, dana);
  await expect(read(sessionId, lee)).rejects.toMatchObject({ code: "NOT_FOUND" });
});

test("a file over 10 MB is refused in a sentence", async () => {
  const base64 = Buffer.alloc(10 * 1024 * 1024 + 1).toString("base64");
  const file = { name: "a.txt", mediaType: "", base64 };
  await expect(home.backend.call("attachments.upload", file, home.dana)).rejects.toThrow(
    "That file is larger than 10 MB.",
  );
});
