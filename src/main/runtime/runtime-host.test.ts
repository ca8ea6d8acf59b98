import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { removeTestFolder } from "@quillmere/computer/test-folder.ts";
import type { MenuItem } from "@quillmere/desktop-host/host.ts";
import { FakeDesktopHost } from "@quillmere/desktop-host/test-fake.ts";
import { afterEach, expect, test, vi } from "vitest";
import { scriptTool } from "../cli/test-tool.ts";
import { RuntimeHost } from "./runtime-host.ts";

const until = (check: () => boolean) => vi.waitUntil(check, { timeout: 100_000, interval: 5 });

const home = mkdtempSync(path.join(tmpdir(), "qm-runtime-"));
const at = (file: string) => path.join(home, file);
const env = { HOME: home };
let runtime: RuntimeHost | undefined;

vi.spyOn(console, "log").mockImplementation(() => {});
vi.spyOn(console, "error").mockImplementation(() => {});

afterEach(async () => {
  await runtime?.stop();
  removeTestFolder(home);
});

const SCRIPT_START = `
const at = (file) => path.join(process.env.HOME, file);
const once = (file, then) => {
  const look = setInterval(() => fs.existsSync(at(file)) && (clearInterval(look), then()), 10);
};`;
const BLOCKED = 'console.error("runtime is already running (pid 4242)");';

/** A tool that notes its arguments. Alone, "runtime" stays; the rest is what the test wants. */
const TOOL = `${SCRIPT_START}
const words = process.argv.slice(1).join(" ");
fs.appendFileSync(at("ran"), words + "\\n");
const list = /^runtime (approvals|harnesses) --json$/.exec(words)?.[1];
if (list) process.stdout.write(fs.readFileSync(at(list)));
if (words === "runtime") {
  fs.writeFileSync(at("backend"), process.env.QUILLMERE_BACKEND);
  setInterval(() => {}, 1000);
  BEGIN
}`;

function hostRuntime(begin = "") {
  mkdirSync(at(".quillmere"), { recursive: true });
  const desktop = new FakeDesktopHost();
  const opened: string[] = [];
  const onChange = vi.fn();
  runtime = new RuntimeHost({
    env,
    cliCommand: () =>
      scriptTool(
        TOOL.replace("BEGIN", () => begin),
        env,
      ),
    backend: () => "local",
    onChange,
    ask: (options) => desktop.dialogs.ask(options),
    showAsked: () => desktop.dialogs.bringForward(),
    copy: () => {},
    openSession: (id) => opened.push(id),
  });
  return { runtime, desktop, opened, onChange };
}

const RECORD = {
  runtimeId: "rt_0123456789",
  name: "Desk",
  accepting: true,
  lastError: null,
  lastPollAt: "2099-01-01T00:00:00.000Z",
  started: [],
  harnesses: [],
};

function report(change: object = {}): void {
  writeFileSync(at(".quillmere/runtime-status.json"), JSON.stringify({ ...RECORD, ...change }));
}

/** The tool's commands so far, but for the runtime itself. */
function commands(): string[] {
  const ran = existsSync(at("ran")) ? readFileSync(at("ran"), "utf8").split("\n") : [];
  // A command that is just beginning has made the file, but not its line yet.
  return ran.filter((line) => line !== "" && line !== "runtime");
}

const labels = (items: MenuItem[]) => items.map(({ label }) => label);

const WAITING = {
  requestId: "req-1",
  sessionId: "s-1",
  repository: "ana/harbor",
  harness: "claude-code",
  mode: "acceptEdits",
  approved: false,
  skips: false,
  title: "Draw the tides",
  prompt: "Draw the tides\nand send them to me",
  askedBy: "Ana Ruiz",
  modeMeans: "edits files on its own",
};
const SKIPS = { ...WAITING, mode: "bypassPermissions", skips: true };

test("the runtime runs for the backend shown, and its report is told", async () => {
  const { runtime, onChange } = hostRuntime();
  expect(runtime.machineStatus().state).toBe("not-set-up");
  runtime.start();
  // The tool makes the file first, and then writes into it.
  await until(() => existsSync(at("backend")) && readFileSync(at("backend"), "utf8") !== "");
  expect(readFileSync(at("backend"), "utf8")).toBe("local");
  expect(labels(runtime.menuItems())).toEqual(["Runs on this machine: starting"]);

  report();
  onChange.mockClear();
  runtime.refresh();
  runtime.refresh();
  expect(onChange).toHaveBeenCalledTimes(1);
  expect(runtime.isAccepting()).toBe(true);
  expect(runtime.machineStatus()).toMatchObject({
    state: "accepting",
    machine: { runtimeId: "rt_0123456789", name: "Desk" },
  });

  await runtime.setAccepting(false);
  expect(commands()).toEqual(["runtime --pause"]);
  expect(labels(runtime.menuItems())).toEqual(["Desk: paused", "Take Runs on This Machine"]);
  await runtime.stop();
  expect(runtime.isAccepting()).toBeUndefined();
});

test("another runtime on this computer is named, until ours gets its place", async () => {
  const { runtime } = hostRuntime(`${BLOCKED} once("free", () => console.log("ok"))`);
  expect(await runtime.setUp()).toMatchObject({ blockedBy: { pid: 4242 } });
  expect(labels(runtime.menuItems())).toEqual([
    "Runs on this machine: another Quillmere runtime has them",
  ]);
  writeFileSync(at("free"), "");
  await until(() => runtime.machineStatus().blockedBy === undefined);
});

test("the late words of a runtime that was replaced say nothing about the new one", async () => {
  const late = `${SCRIPT_START}
    fs.writeFileSync(at("waits"), "");
    once("replaced", () => { ${BLOCKED} fs.writeFileSync(at("spoke"), ""); })`;
  // It outlives the first runtime, and has its streams.
  const { runtime } = hostRuntime(`if (!fs.existsSync(at("waits"))) {
    const options = { detached: true, stdio: "inherit" };
    child_process.spawn(process.execPath, ["--eval", ${JSON.stringify(late)}], options);
  }`);
  runtime.start();
  await until(() => existsSync(at("waits")));
  await runtime.restart();
  writeFileSync(at("replaced"), "");
  await until(() => existsSync(at("spoke")));
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(runtime.machineStatus().blockedBy).toBeUndefined();
});

test("setting up waits for a report that is newer than itself", async () => {
  const { runtime } = hostRuntime();
  report({ lastPollAt: "2020-01-01T00:00:00.000Z" });
  const impatient = await runtime.setUp({ waitMs: 30, stepMs: 5 });
  expect(impatient.state).toBe("accepting");
  const patient = runtime.setUp({ stepMs: 5 });
  report();
  expect((await patient).state).toBe("accepting");
});

test.each([
  {
    what: "an unknown repository",
    run: WAITING,
    says: "Run Claude Code in ana/harbor on Desk?",
    ran: ["runtime approve ana/harbor --harness claude-code --mode acceptEdits"],
  },
  {
    what: "a run that skips the checks", // the skip mode must not become the repository's default
    run: SKIPS,
    says: "Run Claude Code in ana/harbor on Desk with Skip permissions?",
    ran: [
      "runtime approve ana/harbor --harness claude-code --mode auto",
      "runtime approve ana/harbor --harness claude-code --run req-1",
    ],
  },
  { what: "a known repository", run: { ...WAITING, approved: true }, says: "Run", ran: [] },
])("allowing $what starts its run and opens it", async ({ run, says, ran }) => {
  const { runtime, desktop, opened } = hostRuntime();
  report({ awaiting: [run] });
  desktop.answerNext({ button: "Allow" });
  runtime.refresh();
  await until(() => opened.length > 0);
  expect(opened).toEqual(["s-1"]);
  expect(desktop.dialogLog[0]).toContain(says);
  const quote = { heading: "Asked by Ana Ruiz", text: run.prompt };
  expect(desktop.dialogLog[0]).toContain(JSON.stringify({ quote }).slice(1, -1));
  expect(commands()).toEqual(ran);
});

test("a run left waiting is asked about again only from the tray", async () => {
  const { runtime, desktop } = hostRuntime();
  runtime.start();
  report({ awaiting: [WAITING, { ...WAITING, requestId: "req-2", sessionId: "s-2" }] });
  desktop.answerNext({ button: "Not Now" });
  runtime.refresh();
  runtime.refresh();
  await until(() => desktop.dialogLog.length === 1);
  desktop.answerNext({ button: "Decline" });
  await until(() => {
    runtime.refresh();
    return commands().length > 0;
  });
  expect(commands()).toEqual(["runtime decline s-2"]);
  runtime.refresh();
  expect(desktop.dialogLog).toHaveLength(2);

  desktop.answerNext({ button: "Decline" });
  const again = runtime.menuItems().find(({ label }) => label?.startsWith("2 runs waiting"));
  await until(() => {
    again?.click?.();
    return commands().length === 2;
  });
  expect(commands()[1]).toBe("runtime decline s-1");
});

test("a session's page asks again about its own run, before one that is asked about now", async () => {
  const { runtime, desktop } = hostRuntime();
  report({ awaiting: [{ ...WAITING, requestId: "req-2", sessionId: "s-2" }, WAITING] });
  const review = (of: string) => void runtime.runApprovals.promptNext({ again: true, of });
  desktop.answerNext(new Promise(() => {}));
  runtime.refresh();
  await until(() => desktop.dialogLog.length === 1);
  // While it is open it may stand behind the page.
  review("s-2");
  expect(desktop.dialogLog[1]).toBe("dialog: bringForward");
  desktop.answerNext({ button: "Decline" });
  review("s-1");
  review("s-1");
  await until(() => commands().length > 0);
  expect(commands()).toEqual(["runtime decline s-1"]);
  // Nobody has answered the first one yet.
  desktop.answerNext({ button: "Decline" });
  await until(() => {
    runtime.refresh();
    return commands().length > 1;
  });
  expect(commands()[1]).toBe("runtime decline s-2");
  expect(desktop.dialogLog).toHaveLength(4);
});

test("a run that was answered in a terminal takes its dialog with it, and the next one is asked", async () => {
  const { runtime, desktop } = hostRuntime();
  const next = { ...WAITING, requestId: "req-2", sessionId: "s-2", title: "Paint the boats" };
  report({ awaiting: [WAITING, next] });
  desktop.answerNext(new Promise(() => {}));
  runtime.refresh();
  // Without a connection the runtime lists no runs, though they wait.
  report({ awaiting: [], lastError: "Quillmere does not answer." });
  runtime.refresh();
  report({ awaiting: [WAITING, next] });
  runtime.refresh();
  await new Promise((resolve) => setTimeout(resolve, 20));
  runtime.refresh();
  expect(desktop.dialogLog).toHaveLength(1);

  report({ awaiting: [next] });
  desktop.answerNext({ button: "Decline" });
  await until(() => {
    runtime.refresh();
    return commands().length > 0;
  });
  expect(desktop.dialogLog[1]).toContain("Paint the boats");
  expect(commands()).toEqual(["runtime decline s-2"]);
});

test("a default mode changes only for an approved repository, and never to a skip mode", async () => {
  const { runtime } = hostRuntime();
  writeFileSync(
    at("approvals"),
    JSON.stringify([{ repository: "ana/harbor", harness: "codex", mode: "read-only" }, { x: 1 }]),
  );
  const set = (repository: string, harness: string, mode: string) =>
    runtime.runApprovals.setMode({ repository, harness, mode });
  await expect(set("ana/harbor/x", "codex", "read-only")).rejects.toThrow("not an approval");
  await expect(set("ana/harbor", "Codex", "read-only")).rejects.toThrow("not an approval");
  await expect(set("ana/harbor", "codex", "plan")).rejects.toThrow("no such mode");
  await expect(set("ana/harbor", "codex", "danger-full-access")).rejects.toThrow(
    "cannot be a default",
  );
  expect(commands()).toEqual([]);
  await expect(set("ana/other", "codex", "workspace-write")).rejects.toThrow("not been approved");
  const kept = await set("Ana/Harbor", "codex", "workspace-write");
  expect(commands()).toContain("runtime approve Ana/Harbor --harness codex --mode workspace-write");
  expect(kept).toEqual([
    { repository: "ana/harbor", harness: "codex", mode: "read-only", approvedAt: "" },
  ]);
});

test("the agents come from the tool, and from the last report when it fails", async () => {
  const { runtime } = hostRuntime();
  const agent = {
    id: "codex",
    label: "Codex",
    ready: false,
    installed: true,
    missing: null,
    path: null,
    app: null,
  };
  report({ harnesses: [{ ...agent, help: { install: "i", signIn: "s" } }] });
  runtime.refresh();
  expect(await runtime.harnesses()).toEqual([agent]);
  writeFileSync(at("harnesses"), JSON.stringify([{ ...agent, ready: true }]));
  expect(await runtime.harnesses()).toEqual([{ ...agent, ready: true }]);
});
