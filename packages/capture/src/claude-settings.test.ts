import { chmodSync, lstatSync, mkdirSync, readdirSync, readFileSync, symlinkSync } from "node:fs";
import { dirname, join, sep } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { addClaudeHooks, quoted, removeClaudeHooks, waitingFile } from "./claude-settings.ts";
import { MadeComputer } from "./test-computer.ts";

let computer: MadeComputer;
let path: string;
beforeEach(() => {
  computer = new MadeComputer();
  path = join(computer.repository, ".claude/settings.local.json");
});
afterEach(() => computer.remove());

const tool = quoted("/home/o'neil/.quillmere/bin/quillmere");
const place = () => ({
  checkout: computer.repository,
  captureFolder: join(computer.home, "it's here"),
});
const add = () => addClaudeHooks(place(), tool);
const settings = () => JSON.parse(readFileSync(path, "utf8"));

test("our hooks join the person's, and leave exactly theirs behind", () => {
  const theirs = {
    permissions: { allow: ["Bash(npm test)"] },
    hooks: {
      Stop: [{ hooks: [{ type: "command", command: "say done" }] }],
      PreToolUse: [{ matcher: "Bash", hooks: [{ type: "command", command: "./check quillmere" }] }],
    },
  };
  computer.write(path, JSON.stringify(theirs));
  expect(add()).toEqual({ ok: true });
  const once = settings();
  add();
  expect(settings()).toEqual(once);
  expect(once.hooks.Stop).toHaveLength(2);
  expect(Object.keys(once.hooks)).toContain("SessionEnd");
  expect(computer.git("status", "--porcelain")).toBe("");
  removeClaudeHooks(place());
  expect(settings()).toEqual(theirs);
});

/** All that a checkout holds beside git's own files, with each file's text and rights, or where a link leads. */
function everything(): unknown[] {
  const { repository } = computer;
  const names = readdirSync(repository, { recursive: true, encoding: "utf8" });
  return names
    .map((name) => name.replaceAll(sep, "/"))
    .filter((name) => !name.startsWith(".git/") || name === ".git/info/exclude")
    .map((name) => {
      const at = join(repository, name);
      const facts = lstatSync(at);
      const content = facts.isFile() ? readFileSync(at, "utf8") : facts.isSymbolicLink();
      return [name, facts.mode, content];
    })
    .toSorted();
}

const LINK_TO_NOTHING = {
  before: "a link to settings that are not there yet",
  make: () => {
    mkdirSync(dirname(path));
    symlinkSync("../mine.json", path);
  },
};

test.each([
  { before: "nothing", make: () => undefined },
  { before: "an empty folder", make: () => mkdirSync(dirname(path)) },
  ...[
    "{}",
    '{"model":"x"}',
    '{"hooks": {"Stop": []}}',
    '{\n\t"permissions": { "allow": ["Bash(ls)", "Read"] }\n}',
  ].map((text) => ({
    before: text,
    make: () => {
      computer.write(path, text);
      chmodSync(path, 0o644);
      computer.write(join(computer.repository, ".git/info/exclude"), "*.log");
    },
  })),
  // Windows lets only administrators make links to files.
  ...(process.platform === "win32" ? [] : [LINK_TO_NOTHING]),
])("our hooks leave no trace where there was $before", ({ make }) => {
  make();
  const before = everything();
  expect(add()).toEqual({ ok: true });
  add();
  expect(settings().hooks.Stop).toHaveLength(1);
  expect(computer.git("status", "--porcelain", "--", ".claude/settings.local.json")).toBe("");
  removeClaudeHooks(place());
  removeClaudeHooks(place());
  expect(everything()).toEqual(before);
});

test("what the person changed while our hooks were there stays", () => {
  computer.write(path, '{\n\t"model": "x"\n}');
  add();
  computer.write(path, readFileSync(path, "utf8").replace('"x"', '"y"'));
  removeClaudeHooks(place());
  expect(readFileSync(path, "utf8")).toBe('{\n\t"model": "y"\n}');
});

test("settings that are no JSON stay as they are", () => {
  computer.write(path, "{ // mine");
  expect(add()).toEqual({ ok: false, message: expect.stringContaining(path) });
  expect(readFileSync(path, "utf8")).toBe("{ // mine");
});

test.each(['{"hooks": ["mine"]}', '{"hooks": {"Stop": {"command": "mine"}}}'])(
  "hooks in a form of its own stay as they are: %s",
  (text) => {
    computer.write(path, text);
    expect(add()).toEqual({ ok: false, message: expect.stringContaining(path) });
    expect(removeClaudeHooks(place())).toEqual({ ok: true });
    expect(readFileSync(path, "utf8")).toBe(text);
  },
);

test.each(["{}", '{ "hooks" : { } }', '{\n\t"model": "x"\n}'])(
  "a file without hooks of ours is not written anew: %j",
  (text) => {
    computer.write(path, text);
    removeClaudeHooks(place());
    expect(readFileSync(path, "utf8")).toBe(text);
  },
);

test("settings that cannot be written are told, and hold nothing up", () => {
  computer.write(join(computer.repository, ".claude"), "a file in the folder's place");
  expect(add()).toEqual({ ok: false, message: expect.stringContaining(path) });
  // Windows says only that the settings are not there.
  expect(removeClaudeHooks(place()).ok).toBe(process.platform === "win32");
});

test("after a tool call the tool starts only while a message waits", () => {
  addClaudeHooks(place(), "echo quillmere");
  // Git brings the shell that Claude Code runs it with on Windows, too.
  const run = () => {
    const { command } = settings().hooks.PostToolUse[0].hooks[0];
    return computer.git("-c", `alias.start=!${command}`, "start");
  };
  expect(run()).toBe("");
  computer.write(waitingFile(place().captureFolder), "");
  expect(run()).toBe("quillmere hook claude-code\n");
});
