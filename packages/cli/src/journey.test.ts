import { appendFileSync, readFileSync } from "node:fs";
import { MadeHome } from "@quillmere/capture/test-home.ts";
import { afterEach, expect, test, vi } from "vitest";
import { localCalls } from "./local-calls.ts";
import { PATIENCE } from "./test-person.ts";
import { runTool, startTool } from "./test-tool-runs.ts";

const computer = new MadeHome();
computer.now = Date.now();
const at = { env: computer.env, cwd: computer.repository };

afterEach(async () => {
  await runTool(["local", "stop"], at);
  computer.remove();
});

test("a new person's sessions are there, told as they went, and grow while the agent works", async () => {
  const transcript = computer.place("claude-code");
  computer.place("codex");
  computer.place("gemini");

  const enabled = await runTool(["enable", "--local"], at);
  expect(enabled.stderr).toBe("");
  expect(enabled.stdout.split("\n").slice(0, 3)).toEqual([
    "This device is set up for Quillmere Local.",
    "Search is ready. It works on the words themselves and needs no search model.",
    "The Local daemon is answering.",
  ]);
  const watch = startTool(["watch"], at);
  const watching = new Promise((resolve) => watch.stdout?.once("data", resolve));

  const client = localCalls(computer.env).client();
  const sessions = await vi.waitFor(async () => {
    const list = await client.query("sessions.list", {});
    expect(list.sessions).toHaveLength(3);
    return list.sessions;
  }, PATIENCE);
  expect(sessions.map(({ attributes }) => attributes.agent).sort()).toEqual([
    "claude-code",
    "codex",
    "gemini",
  ]);

  const claude = sessions.find(({ attributes }) => attributes.agent === "claude-code");
  const sessionId = claude?.sessionId ?? "";
  const page = await client.query("terminal.page", { sessionId });
  expect(page.messages[0]).toMatchObject({ role: "user", origin: "transcript" });

  const records = readFileSync(transcript, "utf8").trim().split("\n");
  const person = records.findLast((line) => line.includes('"type":"user"')) ?? "{}";
  const words = "And now the moon, please";
  const said = {
    ...JSON.parse(person),
    uuid: "0d1a3a2e-0000-4000-8000-000000000001",
    timestamp: new Date().toISOString(),
    message: { role: "user", content: words },
    toolUseResult: undefined,
  };
  appendFileSync(transcript, `${JSON.stringify(said)}\n`);
  await vi.waitFor(async () => {
    const tail = await client.query("terminal.tail", { sessionId, since: page.cursor });
    expect(tail.messages.map(({ text }) => text)).toEqual([words]);
  }, PATIENCE);
  await watching;
  const ended = new Promise((resolve) => watch.once("close", resolve));
  watch.kill("SIGTERM");
  // Windows ends a program without a word to it.
  expect(await ended).toBe(process.platform === "win32" ? null : 0);
});
