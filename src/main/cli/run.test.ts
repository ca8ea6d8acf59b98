/*
 * Runs real child processes, mostly small Node scripts, to pin down how the three runners report
 * success and failure. runFile and runQuillmereJson turn every tested failure into a value, while
 * runCliJson rejects. The expected messages are compared word for word in many places, so
 * rewording one in the runner breaks tests here.
 */
import { expect, test } from "vitest";
import { endLeftovers } from "../quit/leftovers.ts";
import { runCliJson, runFile, runQuillmereJson } from "./run.ts";
import { scriptTool } from "./test-tool.ts";

const env = { PATH: "/usr/bin:/bin" };
const tool = (script: string) => scriptTool(script, env);
/**
 * The timer keeps Node alive for a minute, far beyond the 50 ms limits below, so within a test
 * such a script ends only by being killed.
 */
const STAYS = "setTimeout(() => {}, 60_000)";

const UNKNOWN_FORM =
  "The quillmere command answered in a form this app does not know. Update Quillmere.";

// The first script prints progress, the answer and an extra blank line, so trimming must come
// before the last line is taken. An array and `v: 2` are both valid JSON but fail the schema. In
// the error row the stack frame is skipped, then colours, the carriage return and the class name
// are removed, leaving "No such team."
test.each([
  {
    script: `console.log("Working\\n" + JSON.stringify({ v: 1, is: process.argv[2] }) + "\\n")`,
    answer: { v: 1, is: "--json" },
  },
  { script: `console.log('[{"v":1}]')`, message: UNKNOWN_FORM },
  { script: `console.log('{"v":2}')`, message: UNKNOWN_FORM },
  {
    script: `console.error("First\\nTypeError: \\x1b[31mNo such team.\\x1b[0m\\r\\n    at run (x.js:1)"); process.exit(1)`,
    message: "No such team.",
  },
  { script: "process.exit(3)", message: "The quillmere command stopped (exit 3)." },
])("the last line of a command is its answer: $script", async ({ script, answer, message }) => {
  const result = await runQuillmereJson(tool(script), ["team"]);
  expect(result).toEqual(answer ? { ok: true, value: answer } : { ok: false, message });
});

// On Windows a program that somebody ended looks like one that failed.
test.skipIf(process.platform === "win32")("a command that was killed stopped", async () => {
  // A process ended by a signal has a null status, which cliFailure words as "unknown" when stderr
  // is empty.
  expect(await runQuillmereJson(tool("process.kill(process.pid, 'SIGKILL')"), [])).toEqual({
    ok: false,
    message: "The quillmere command stopped (exit unknown).",
  });
});

test("a command that can't run says why in a sentence", async () => {
  expect(await runQuillmereJson(undefined, [])).toMatchObject({
    message: expect.stringMatching(/^This app could not find the quillmere command\./),
  });
  expect(await runQuillmereJson({ ...tool(""), command: "/gone" }, [])).toMatchObject({
    message: "Could not start the quillmere command: spawn /gone ENOENT",
  });
  // Node reports ENOENT for the program when it is the working folder that is gone. The runner
  // checks the folder itself and names only its last part.
  expect(await runQuillmereJson(tool(""), [], { cwd: "/gone/harbor" })).toMatchObject({
    message: "Could not start the quillmere command: The folder harbor is not there any more.",
  });
  expect(await runQuillmereJson(tool(STAYS), [], { timeoutMs: 50 })).toMatchObject({
    message: "The quillmere command took too long and was stopped. Try again.",
  });
});

test("a secret reaches the command on its input, also one that does not read it", async () => {
  const reads = tool(
    `const key = fs.readFileSync(0, "utf8").trim(); console.log(JSON.stringify({ v: 1, key }))`,
  );
  expect(await runQuillmereJson(reads, [], { stdin: "qmk_1\n" })).toMatchObject({
    value: { key: "qmk_1" },
  });
  // Closing the input unread while a million characters are being sent, more than a pipe usually
  // holds, makes the write fail. Without the error listener on stdin that would be an uncaught
  // error.
  const ignores = tool(`fs.closeSync(0); console.log('{"v":1}')`);
  expect(await runQuillmereJson(ignores, [], { stdin: "x".repeat(1e6) })).toMatchObject({
    ok: true,
  });
});

test("a command whose whole output is JSON gives its value, and fails with its own words", async () => {
  // The value spans two lines, so this passes only if the whole output is parsed, not just the
  // last line. TEAM shows that `env` is laid over the tool's own.
  const answers = tool(`console.log("[1,\\n" + JSON.stringify(process.env.TEAM) + "]")`);
  expect(await runCliJson(answers, ["why"], { env: { TEAM: "a" } })).toEqual([1, "a"]);
  const refuses = tool("console.error('No.'); process.exit(2)");
  await expect(runCliJson(refuses, ["why", "x"])).rejects.toThrow(
    "quillmere why x failed (exit 2): No.",
  );
  // The last line alone would be valid JSON; runCliJson still refuses it because of the text
  // before.
  await expect(runCliJson(tool("console.log('Reading\\n{}')"), ["why"])).rejects.toThrow(
    "quillmere why printed unparseable JSON: Reading\n{}",
  );
  await expect(runCliJson(tool(STAYS), ["why"], { timeoutMs: 50 })).rejects.toThrow(
    "quillmere why timed out after 50ms",
  );
});

test("a question ends with the app, a change is finished", async () => {
  const question = runCliJson(tool(STAYS), ["why"]);
  const change = runQuillmereJson(tool(`setTimeout(() => console.log('{"v":1}'), 200)`), ["team"]);
  // Both processes have been spawned by now, as each runner gets that far before its first await.
  // Only the question was registered to end with the app, so the change lives on for its 200 ms.
  endLeftovers();
  await expect(question).rejects.toThrow("quillmere why failed (exit null)");
  expect(await change).toMatchObject({ ok: true });
});

// Only a real exit gives a numeric code. A time-out, output beyond the limit of 1,048,576 and a
// missing program each give a string code, which runFile turns into undefined.
test.each([
  { script: "console.log('hi'); process.exit(4)", result: { code: 4, stdout: "hi\n" } },
  { script: STAYS, timeoutMs: 50, result: { code: undefined, stdout: "" } },
  { script: "console.log('y'.repeat(2e6))", result: { code: undefined } },
  { file: "/gone", script: "", result: { code: undefined, stdout: "" } },
])("any program runs and never throws: $file $script", async (row) => {
  const { file = process.execPath, script, timeoutMs, result } = row;
  expect(await runFile(file, ["--eval", script], { env, timeoutMs })).toMatchObject(result);
});
