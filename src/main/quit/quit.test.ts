import { spawn } from "node:child_process";
import { EventEmitter } from "node:events";
import { text } from "node:stream/consumers";
import { FakeDesktopHost } from "@quillmere/desktop-host/test-fake.ts";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { CallResult } from "../../shared/channels.ts";
import { liveRunsHere } from "./live-runs.ts";
import { Quit, type QuitOptions } from "./quit.ts";
import { quitOnSignals } from "./quit-on-signals.ts";

const never = () => new Promise<never>(() => {});
/** How long pages have at a quit to keep what was typed last. */
const LAST_WORDS_MS = 400;

const armed: number[] = [];

function setUp(options: Partial<QuitOptions> = {}) {
  const host = new FakeDesktopHost();
  const window = host.windows.create({
    page: "index.html",
    title: "",
    width: 800,
    height: 600,
    background: "",
  });
  window.show();
  const quit = new Quit({
    windows: host.windows,
    system: host.system,
    ask: (options) => host.dialogs.ask(options),
    showAsked: () => host.dialogs.bringForward(),
    countLiveRuns: async () => 0,
    saveLast: async () => {},
    onStay: () => {},
    stop: async () => {},
    waitForUpdate: async () => {},
    armExitWatchdog: (ms) => armed.push(ms),
    ...options,
  });
  host.system.onQuitRequest(() => quit.request());
  return { host, window, quit };
}

describe("with a clock of its own", () => {
  const lines: string[] = [];
  beforeEach(() => {
    vi.useFakeTimers();
    lines.length = 0;
    armed.length = 0;
    // The app of an earlier test may still say something.
    vi.spyOn(console, "log").mockImplementation((line) => {
      if (line.startsWith("[quit]")) lines.push(line);
    });
  });
  afterEach(() => {
    vi.useRealTimers();
    vi.restoreAllMocks();
  });

  test("without live runs the app hides its windows, stops its work and exits", async () => {
    const stopped = Promise.withResolvers<void>();
    const { host, window } = setUp({ stop: () => stopped.promise });
    host.system.quit();
    await vi.advanceTimersByTimeAsync(0);
    expect(window.state.visible).toBe(false);
    expect(host.system.exitStatus).toBeUndefined();
    stopped.resolve();
    await vi.advanceTimersByTimeAsync(LAST_WORDS_MS - 1);
    expect(host.system.exitStatus).toBeUndefined();
    await vi.advanceTimersByTimeAsync(1);
    expect(host.system.exitStatus).toBe(0);
    expect(lines).toEqual(["[quit] quit: stopping", "[quit] exiting"]);
    expect(armed).toEqual([3_000]);
  });

  test("what was changed last is saved before the app exits, if that takes no longer than a moment", async () => {
    const saved = Promise.withResolvers<void>();
    const { host } = setUp({ saveLast: () => saved.promise });
    host.system.quit();
    await vi.advanceTimersByTimeAsync(2_000);
    expect(host.system.exitStatus).toBeUndefined();
    saved.resolve();
    await vi.advanceTimersByTimeAsync(0);
    expect(host.system.exitStatus).toBe(0);
  });

  test("live runs bring one question, whose Cancel leaves everything as it is", async () => {
    const onStay = vi.fn();
    const { host, window } = setUp({ countLiveRuns: async () => 3, onStay });
    const answer = Promise.withResolvers<{ button: string }>();
    host.answerNext(answer.promise);
    host.system.quit();
    await vi.advanceTimersByTimeAsync(0);
    host.system.quit();
    answer.resolve({ button: "Cancel" });
    await vi.advanceTimersByTimeAsync(0);
    expect(host.dialogLog).toEqual([
      expect.stringContaining("3 runs on this Mac keep going after you quit."),
      "dialog: bringForward",
    ]);
    expect([window.state.visible, host.system.exitStatus]).toEqual([true, undefined]);
    expect(onStay).toHaveBeenCalledOnce();

    host.answerNext({ button: "Quit" });
    host.system.quit();
    await vi.advanceTimersByTimeAsync(LAST_WORDS_MS);
    expect(host.system.exitStatus).toBe(0);
  });

  test("a restart asked for twice is one that the person agreed to, both times", async () => {
    const { host, quit } = setUp({ countLiveRuns: async () => 1 });
    host.answerNext({ button: "Quit" });
    const answers = Promise.all([quit.ask(), quit.ask()]);
    await vi.advanceTimersByTimeAsync(LAST_WORDS_MS);
    expect(await answers).toEqual([true, true]);
  });

  test("a signal overtakes the question", async () => {
    const { host, quit } = setUp({ countLiveRuns: async () => 1 });
    const answer = Promise.withResolvers<{ button: string }>();
    host.answerNext(answer.promise);
    host.system.quit();
    await vi.advanceTimersByTimeAsync(0);
    void quit.finish("signal", 10_000);
    await vi.advanceTimersByTimeAsync(LAST_WORDS_MS);
    expect([host.system.exitStatus, quit.isBySignal]).toEqual([0, true]);
    answer.resolve({ button: "Quit" });
    await vi.advanceTimersByTimeAsync(0);
    expect(lines).toEqual(["[quit] signal: stopping", "[quit] exiting"]);
  });

  test.each([
    { what: "the count of live runs", hangs: { countLiveRuns: never }, within: 3_400 },
    { what: "the stopping", hangs: { stop: never }, within: 10_000 },
    { what: "the update", hangs: { waitForUpdate: never }, within: 46_000 },
    {
      what: "everything",
      hangs: { countLiveRuns: never, stop: never, waitForUpdate: never, saveLast: never },
      within: 52_000,
    },
  ])("the app is gone within $within ms when $what hangs", async ({ hangs, within }) => {
    const { host } = setUp(hangs);
    host.system.quit();
    await vi.advanceTimersByTimeAsync(within - 1);
    expect(host.system.exitStatus).toBeUndefined();
    await vi.advanceTimersByTimeAsync(1);
    expect(host.system.exitStatus).toBe(0);
  });

  test("what fails or takes too long is said, and holds nobody", async () => {
    const fail = () => Promise.reject(new Error("the service is gone"));
    const { host } = setUp({ countLiveRuns: fail, stop: never, waitForUpdate: fail });
    host.system.quit();
    await vi.advanceTimersByTimeAsync(10_000);
    expect(host.system.exitStatus).toBe(0);
    expect(lines).toContain("[quit] waiting for the update failed: the service is gone");
    expect(lines).toContain(
      "[quit] stopping the runtime and watchers did not finish within 10s; quitting anyway",
    );
  });
});

test("one Ctrl+C quits, however often it arrives; the next one ends the process at once", () => {
  const source = new EventEmitter();
  const heard: string[] = [];
  let now = 0;
  const handlers = { quit: () => heard.push("quit"), exitNow: () => heard.push("exit") };
  quitOnSignals(source, handlers, () => now);
  source.emit("SIGINT");
  now = 20;
  source.emit("SIGINT");
  source.emit("SIGTERM");
  expect(heard).toEqual(["quit"]);
  now = 500;
  source.emit("SIGINT");
  expect(heard).toEqual(["quit", "exit"]);
});

test.each([
  { what: "none was started here", started: [], ready: true, runs: 0 },
  { what: "nobody is signed in", started: ["a"], ready: false, runs: 0 },
  { what: "one lives, listed twice", started: ["a", "b", "gone"], ready: true, runs: 1 },
])("live runs when $what: $runs", async ({ started, ready, runs }) => {
  const data = { sessions: ["a", "a", "other"].map((id) => ({ sessionId: id, live: true })) };
  data.sessions.push({ sessionId: "b", live: false });
  const call = async (): Promise<CallResult> => ({ ok: true, data });
  expect(await liveRunsHere(started, { getState: () => ({ ready }), call })).toBe(runs);
});

test("a process whose exit hangs is killed", async () => {
  const script = `import { armExitWatchdog } from "${new URL("exit-watchdog.ts", import.meta.url)}";
    process.on("exit", () => { console.log("Bye."); for (;;); });
    armExitWatchdog(100.5);
    process.exit(0);`;
  const stuck = spawn(process.execPath, ["--input-type=module", "-e", script], {
    stdio: ["ignore", "pipe", "ignore"],
  });
  const ended = new Promise((resolve) => stuck.on("exit", (...how) => resolve(how)));
  expect(await text(stuck.stdout)).toBe("Bye.\n");
  // On Windows a killed process says that it failed.
  expect(await ended).toEqual(process.platform === "win32" ? [1, null] : [null, "SIGKILL"]);
});
