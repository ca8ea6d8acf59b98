import { expect, test } from "vitest";
import { scriptTool } from "../cli/test-tool.ts";
import { runEnable } from "./run-enable.ts";

const env = { QUILLMERE_BACKEND: "hosted" };
const options = { cwd: "/", timeoutMessage: "Too long." };

async function run(script: string, more = {}) {
  const lines: string[] = [];
  const onLine = (line: string) => lines.push(line);
  const result = await runEnable(scriptTool(script, env), [], { ...options, onLine, ...more });
  return { lines, message: result.ok ? undefined : result.message };
}

test("lines come as they are printed, clean, from both streams", async () => {
  const { lines, message } = await run(`
    process.stdout.write("One \\n\\n\\x1b[32mTwo\\x1b[0m\\r\\nThr");
    process.stdout.write("ee\\nFi");
    setTimeout(() => console.error("Four"), 100);
    setTimeout(() => process.stdout.write("ve"), 200);
  `);
  expect(lines.toSorted()).toEqual(["Five", "Four", "One", "Three", "Two"]);
  expect(message).toBeUndefined();
});

test.each([
  {
    script: "console.log('✗ Could not write the hooks.\\nBye'); process.exit(1)",
    message: "Setup stopped: Could not write the hooks.",
  },
  {
    script: "console.log('An error' + '\\nWaiting'.repeat(20)); process.exit(1)",
    message: "Setup stopped: Waiting",
  },
  { script: "process.exit(3)", message: "Setup stopped (exit 3)." },
  { script: "setTimeout(() => {}, 60_000)", message: "Too long." },
])("a failed command tells why: $script", async ({ script, message }) => {
  const more = message === "Too long." ? { timeoutMs: 100 } : {};
  expect((await run(script, more)).message).toBe(message);
});

test("the backend that the app is pinned to reaches no set-up", async () => {
  const script = "console.log(process.env.QUILLMERE_BACKEND ?? 'none')";
  expect((await run(script)).lines).toEqual(["none"]);
  expect((await run(script, { env: { QUILLMERE_BACKEND: "local" } })).lines).toEqual(["local"]);
});

test("without a tool the person is told how to get it", async () => {
  const missing = await runEnable(undefined, [], options);
  expect(missing).toMatchObject({ message: expect.stringContaining("Install it with curl ") });
  const gone = { ...scriptTool("", env), command: "/gone" };
  expect(await runEnable(gone, [], options)).toMatchObject({
    message: "Could not start the Quillmere command-line tool: spawn /gone ENOENT",
  });
});
