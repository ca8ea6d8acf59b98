import { expect, test } from "vitest";
import type { CliCommand } from "../cli/command.ts";
import { runEnable } from "./run-enable.ts";

const env = { PATH: "/usr/bin:/bin", QUILLMERE_BACKEND: "hosted" };
const options = { cwd: "/", timeoutMessage: "Too long." };

async function run(script: string, more = {}) {
  const lines: string[] = [];
  const tool: CliCommand = { command: "/bin/sh", args: ["-c", script], env, kind: "binary" };
  const onLine = (line: string) => lines.push(line);
  const result = await runEnable(tool, [], { ...options, onLine, ...more });
  return { lines, message: result.ok ? undefined : result.message };
}

test("lines come as they are printed, clean, from both streams", async () => {
  const { lines, message } = await run(
    "printf 'One \\n\\n\\033[32mTwo\\033[0m\\r\\nThr'; echo ee; printf Fi; sleep 0.1; echo Four >&2; sleep 0.1; printf ve",
  );
  expect(lines.toSorted()).toEqual(["Five", "Four", "One", "Three", "Two"]);
  expect(message).toBeUndefined();
});

test.each([
  {
    script: "echo '✗ Could not write the hooks.'; echo Bye; exit 1",
    message: "Setup stopped: Could not write the hooks.",
  },
  {
    script: "echo 'An error'; yes Waiting | head -20; exit 1",
    message: "Setup stopped: Waiting",
  },
  { script: "exit 3", message: "Setup stopped (exit 3)." },
  { script: "exec sleep 60", message: "Too long." },
])("a failed command tells why: $script", async ({ script, message }) => {
  const more = message === "Too long." ? { timeoutMs: 100 } : {};
  expect((await run(script, more)).message).toBe(message);
});

test("the backend that the app is pinned to reaches no set-up", async () => {
  const script = `echo "\${QUILLMERE_BACKEND-none}"`;
  expect((await run(script)).lines).toEqual(["none"]);
  expect((await run(script, { env: { QUILLMERE_BACKEND: "local" } })).lines).toEqual(["local"]);
});

test("without a tool the person is told how to get it", async () => {
  const missing = await runEnable(undefined, [], options);
  expect(missing).toMatchObject({ message: expect.stringContaining("Install it with curl ") });
  const gone: CliCommand = { command: "/gone", args: [], env, kind: "binary" };
  expect(await runEnable(gone, [], options)).toMatchObject({
    message: "Could not start the Quillmere command-line tool: spawn /gone ENOENT",
  });
});
