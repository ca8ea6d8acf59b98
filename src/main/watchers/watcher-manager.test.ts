/*
 * Checks how WatcherManager starts, restarts, gives up and stops its children. Most tests use fake
 * children that record signals and end only on request, under a fake clock, so each pause can be
 * checked to the millisecond. The last two start real processes through childOf, on the real
 * clock, to cover a program that ignores SIGTERM and one that can't be started.
 */
import { spawn } from "node:child_process";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { childOf } from "./child.ts";
import { WatcherManager, type WatcherManagerOptions } from "./watcher-manager.ts";

const HOUR_MS = 3_600_000;

/** A child that ends when the test says so, and not at a signal. */
class FakeChild {
  readonly signals: string[] = [];
  readonly key: string;
  /**
   * Has to stand before `ended`, since fields are set up in the order they are written.
   */
  readonly #end = Promise.withResolvers<void>();
  readonly ended = this.#end.promise;

  constructor(key: string) {
    this.key = key;
  }

  kill(signal: string): void {
    this.signals.push(signal);
  }

  /**
   * Moving the clock by nothing lets the manager's reaction to the end run before the test looks
   * at the state.
   */
  async end(): Promise<void> {
    this.#end.resolve();
    await vi.advanceTimersByTimeAsync(0);
  }
}

/**
 * The given options are spread last, so a test can put its own `spawn` in place of the fake one.
 */
function superviseFakes(options: Partial<WatcherManagerOptions> = {}) {
  const children: FakeChild[] = [];
  const changes: string[] = [];
  const manager = new WatcherManager({
    spawn: (key) => {
      const child = new FakeChild(key);
      children.push(child);
      return child;
    },
    onChange: (key, state) => changes.push(`${key} ${state}`),
    ...options,
  });
  const stateOf = (key: string) => manager.states().get(key);
  return {
    manager,
    children,
    changes,
    stateOf,
    // Looked up at each call, because every restart adds a child.
    last: () => children[children.length - 1] as FakeChild,
  };
}

/**
 * Tells whether a promise has settled without waiting for it, so a test can also show that one is
 * still open.
 */
async function isSettled(promise: Promise<unknown>): Promise<boolean> {
  let settled = false;
  void promise.then(() => {
    settled = true;
  });
  await vi.advanceTimersByTimeAsync(0);
  return settled;
}

describe("with a clock of its own", () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  test("a child that keeps ending at once starts again ever later, until it is given up", async () => {
    const { manager, children, last, stateOf } = superviseFakes();
    manager.setRepos(["a"]);
    // The pause doubles from one second: the seventh would be 64 and is held at 60. Nine crashes
    // each lead to a restart; the tenth reaches the limit, and the key is given up.
    for (const seconds of [1, 2, 4, 8, 16, 32, 60, 60, 60]) {
      const started = children.length;
      await last().end();
      expect(stateOf("a")).toBe("backoff");
      await vi.advanceTimersByTimeAsync(seconds * 1000 - 1);
      expect(children).toHaveLength(started);
      await vi.advanceTimersByTimeAsync(1);
      expect(children).toHaveLength(started + 1);
    }
    await last().end();
    expect(stateOf("a")).toBe("failed");
    const started = children.length;
    await vi.advanceTimersByTimeAsync(HOUR_MS);
    expect(children).toHaveLength(started);

    // The same list revives a key that was given up and sets its crashes back to zero, so the next
    // pause is one second again.
    manager.setRepos(["a"]);
    expect(stateOf("a")).toBe("running");
    await last().end();
    await vi.advanceTimersByTimeAsync(1000);
    expect(stateOf("a")).toBe("running");
  });

  test.each([
    { ranMs: 29_999, wait: 4_000 },
    { ranMs: 30_000, wait: 1_000 }, // half a minute of calm forgives the past
  ])("after two crashes and $ranMs ms of work the next start is in $wait ms", async (run) => {
    // Two crashes come first. A run of 29,999 ms makes the next crash the third in the row, with a
    // pause of 4 seconds; at 30,000 ms the count begins again at one, with a pause of 1 second.
    const { manager, children, last } = superviseFakes();
    manager.setRepos(["a"]);
    for (const pause of [1_000, 2_000]) {
      await last().end();
      await vi.advanceTimersByTimeAsync(pause);
    }
    await vi.advanceTimersByTimeAsync(run.ranMs);
    await last().end();
    await vi.advanceTimersByTimeAsync(run.wait - 1);
    // Three children so far: the first one and the two restarts.
    expect(children).toHaveLength(3);
    await vi.advanceTimersByTimeAsync(1);
    expect(children).toHaveLength(4);
  });

  test("a child that can't be started counts as a crash", async () => {
    const { manager, changes } = superviseFakes({
      spawn: () => {
        throw new Error("no command");
      },
    });
    manager.setRepos(["a"]);
    // The sum of the nine pauses: 1 + 2 + 4 + 8 + 16 + 32 + 3 × 60 = 243 seconds. A failed start
    // never reaches "running", and a state that stays the same is not reported, so "backoff"
    // appears once for nine crashes.
    await vi.advanceTimersByTimeAsync(243_000);
    expect(changes).toEqual(["a backoff", "a failed"]);
  });

  test("the same list again changes nothing, and a removed key never starts again", async () => {
    const { manager, children, changes, last } = superviseFakes();
    manager.setRepos(["a", "b", "a"]);
    expect(children.map(({ key }) => key)).toEqual(["a", "b"]);
    // This ends b's child and leaves b waiting for its restart. The same list must then disturb
    // neither the running key nor the waiting one.
    await last().end();
    changes.length = 0;
    manager.setRepos(["a", "b"]);
    expect(changes).toEqual([]);

    manager.setRepos([]);
    expect(children[0]?.signals).toEqual(["SIGTERM"]);
    // Removing b cleared its restart timer; otherwise a third child would start within this hour.
    await vi.advanceTimersByTimeAsync(HOUR_MS);
    expect(children).toHaveLength(2);
  });

  test("the late end of a removed child does not touch the one that took its place", async () => {
    const { manager, children, stateOf } = superviseFakes();
    manager.setRepos(["a"]);
    manager.setRepos([]);
    manager.setRepos(["a"]);
    // The old child belongs to an entry that is no longer in the map, so its end is ignored and
    // counts as no crash for the new entry.
    await children[0]?.end();
    expect(stateOf("a")).toBe("running");
    expect(children).toHaveLength(2);
    expect(children[1]?.signals).toEqual([]);
  });

  test("stopping answers when the last child has ended, and kills one that does not", async () => {
    const { manager, children, stateOf } = superviseFakes();
    manager.setRepos(["calm", "deaf", "waits"]);
    await children[2]?.end();
    // "waits" has no child at this point, only a restart timer, so it is stopped at once. The
    // other two must end first, and the promise stays open until then.
    const stopped = manager.stopAll();
    expect(stateOf("waits")).toBe("stopped");
    await children[0]?.end();
    await vi.advanceTimersByTimeAsync(4_999);
    expect(children.map(({ signals }) => signals)).toEqual([["SIGTERM"], ["SIGTERM"], []]);
    await vi.advanceTimersByTimeAsync(1);
    expect(children[1]?.signals).toEqual(["SIGTERM", "SIGKILL"]);
    expect(await isSettled(stopped)).toBe(false);
    await children[1]?.end();
    expect(await isSettled(stopped)).toBe(true);
    expect([...manager.states().values()]).toEqual(["stopped", "stopped", "stopped"]);
    // With no child left there is nothing to wait for.
    expect(await isSettled(manager.stopAll())).toBe(true);
  });

  test("a second stop starts the wait anew, and both are answered", async () => {
    const { manager, last } = superviseFakes();
    manager.setRepos(["a"]);
    // The second stop replaces the pending kill, so SIGKILL comes 5 seconds after that call, at 8
    // seconds and not at 5. Both promises wait for the same end.
    const first = manager.stopAll();
    await vi.advanceTimersByTimeAsync(3_000);
    const second = manager.stopAll();
    await vi.advanceTimersByTimeAsync(4_999);
    expect(last().signals).toEqual(["SIGTERM", "SIGTERM"]);
    await vi.advanceTimersByTimeAsync(1);
    expect(last().signals).toEqual(["SIGTERM", "SIGTERM", "SIGKILL"]);
    await last().end();
    expect(await isSettled(Promise.all([first, second]))).toBe(true);
  });

  test("a quick pause and resume: the old child's kill never reaches the new child", async () => {
    const { manager, children, stateOf } = superviseFakes();
    manager.setRepos(["a"]);
    const stopped = manager.stopAll();
    // The old child still runs, so the key counts as running and no second child starts yet. When
    // the old one ends, that is a crash with a one-second pause. Its end also clears the pending
    // SIGKILL.
    manager.setRepos(["a"]);
    expect(stateOf("a")).toBe("running");
    await children[0]?.end();
    expect(await isSettled(stopped)).toBe(true);
    expect(stateOf("a")).toBe("backoff");
    await vi.advanceTimersByTimeAsync(10_000);
    expect(children).toHaveLength(2);
    expect(children[1]?.signals).toEqual([]);
  });
});

// On Windows none can.
test.skipIf(process.platform === "win32")(
  "a real program that ignores the signal to end is gone within the bound",
  async () => {
    const script =
      "process.on('SIGTERM', () => {}); console.log('deaf'); setInterval(() => {}, 1e6)";
    const program = spawn(process.execPath, ["-e", script], {
      stdio: ["ignore", "pipe", "ignore"],
    });
    // The program prints only after its handler is in place. A SIGTERM sent before that would end
    // it, and SIGKILL would never be needed.
    await new Promise((resolve) => program.stdout.once("data", resolve));
    const manager = new WatcherManager({ spawn: () => childOf(program), killTimeoutMs: 50 });
    manager.setRepos(["a"]);
    await manager.stopAll();
    expect(program.signalCode).toBe("SIGKILL");
  },
);

test("a program that does not exist ends as a crash", async () => {
  const states: string[] = [];
  const crashed = Promise.withResolvers<void>();
  const manager = new WatcherManager({
    // For a missing program `spawn` does not throw; the error arrives later as an event. That is
    // why the key is "running" first and fails afterwards.
    spawn: () => childOf(spawn("/gone")),
    maxConsecutiveCrashes: 1,
    onChange: (_, state) => {
      states.push(state);
      if (state === "failed") crashed.resolve();
    },
  });
  manager.setRepos(["a"]);
  await crashed.promise;
  expect(states).toEqual(["running", "failed"]);
});
