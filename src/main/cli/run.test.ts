import { expect, test } from "vitest";
import { endLeftovers } from "../quit/leftovers.ts";
import type { CliCommand } from "./command.ts";
import { runCliJson, runFile, runQuillmereJson } from "./run.ts";

const env = { PATH: "/usr/bin:/bin" };

/** A tool that runs a script; the caller's arguments arrive as `$1`, `$2` and so on. */
function tool(script: string): CliCommand {
  return { command: "/bin/sh", args: ["-c", script, "quillmere"], env, kind: "binary" };
}

const UNKNOWN_FORM =
  "The quillmere command answered in a form this app does not know. Update Quillmere.";

test.each([
  { script: `echo Working; echo '{"v":1,"is":"'$2'"}'; echo`, answer: { v: 1, is: "--json" } },
  { script: `echo '[{"v":1}]'`, message: UNKNOWN_FORM },
  { script: `echo '{"v":2}'`, message: UNKNOWN_FORM },
  {
    script:
      "echo First >&2; printf 'TypeError: \\033[31mNo such team.\\033[0m\\r\\n    at run (x.js:1)\\n' >&2; exit 1",
    message: "No such team.",
  },
  { script: "exit 3", message: "The quillmere command stopped (exit 3)." },
  { script: "kill -9 $$", message: "The quillmere command stopped (exit unknown)." },
])("the last line of a command is its answer: $script", async ({ script, answer, message }) => {
  const result = await runQuillmereJson(tool(script), ["team"]);
  expect(result).toEqual(answer ? { ok: true, value: answer } : { ok: false, message });
});

test("a command that can't run says why in a sentence", async () => {
  expect(await runQuillmereJson(undefined, [])).toMatchObject({
    message: expect.stringMatching(/^This app could not find the quillmere command\./),
  });
  expect(await runQuillmereJson({ ...tool(""), command: "/gone" }, [])).toMatchObject({
    message: "Could not start the quillmere command: spawn /gone ENOENT",
  });
  expect(await runQuillmereJson(tool("echo"), [], { cwd: "/gone/harbor" })).toMatchObject({
    message: "Could not start the quillmere command: The folder harbor is not there any more.",
  });
  const slow = runQuillmereJson(tool("exec sleep 60"), [], { timeoutMs: 50 });
  expect(await slow).toMatchObject({
    message: "The quillmere command took too long and was stopped. Try again.",
  });
});

test("a secret reaches the command on its input, also one that does not read it", async () => {
  const reads = tool(`read key; echo "{\\"v\\":1,\\"key\\":\\"$key\\"}"`);
  expect(await runQuillmereJson(reads, [], { stdin: "qmk_1\n" })).toMatchObject({
    value: { key: "qmk_1" },
  });
  const ignores = tool(`exec 0<&-; echo '{"v":1}'`);
  expect(await runQuillmereJson(ignores, [], { stdin: "x".repeat(1e6) })).toMatchObject({
    ok: true,
  });
});

test("a command whose whole output is JSON gives its value, and fails with its own words", async () => {
  const answers = tool(`printf '[1,\\n"%s"]' "$TEAM"`);
  expect(await runCliJson(answers, ["why"], { env: { TEAM: "a" } })).toEqual([1, "a"]);
  await expect(runCliJson(tool("echo No. >&2; exit 2"), ["why", "x"])).rejects.toThrow(
    "quillmere why x failed (exit 2): No.",
  );
  await expect(runCliJson(tool("echo Reading; echo {}"), ["why"])).rejects.toThrow(
    "quillmere why printed unparseable JSON: Reading\n{}",
  );
  await expect(runCliJson(tool("exec sleep 60"), ["why"], { timeoutMs: 50 })).rejects.toThrow(
    "quillmere why timed out after 50ms",
  );
});

test("a question ends with the app, a change is finished", async () => {
  const question = runCliJson(tool("exec sleep 60"), ["why"]);
  const change = runQuillmereJson(tool(`sleep 0.2; echo '{"v":1}'`), ["team"]);
  endLeftovers();
  await expect(question).rejects.toThrow("quillmere why failed (exit null)");
  expect(await change).toMatchObject({ ok: true });
});

test.each([
  { args: ["-c", "echo hi; exit 4"], result: { code: 4, stdout: "hi\n" } },
  { args: ["-c", "exec sleep 60"], result: { code: undefined, stdout: "" } },
  { args: ["-c", "yes | head -c 2000000"], result: { code: undefined } },
  { file: "/gone", args: ["x"], result: { code: undefined, stdout: "" } },
])("any program runs and never throws: $args", async ({ file = "/bin/sh", args, result }) => {
  const timeoutMs = args.at(-1) === "exec sleep 60" ? 50 : undefined;
  expect(await runFile(file, args, { env, timeoutMs })).toMatchObject(result);
});
