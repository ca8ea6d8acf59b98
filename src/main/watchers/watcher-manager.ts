import type { Child } from "./child.ts";

export type WatcherState = "stopped" | "running" | "backoff" | "failed";

export interface WatcherManagerOptions {
  /** Starts the child of a key. Throws when it can't. */
  spawn: (key: string) => Child;
  onChange?: (key: string, state: WatcherState) => void;
  now?: () => number;
  baseDelayMs?: number;
  maxDelayMs?: number;
  /** A child that ran this long was sound: its crash is the first of a new row. */
  stableMs?: number;
  maxConsecutiveCrashes?: number;
  /** How long a child may take to end when it is told to. */
  killTimeoutMs?: number;
}

interface Entry {
  key: string;
  state: WatcherState;
  child?: Child;
  startedAt: number;
  crashes: number;
  restartTimer?: NodeJS.Timeout;
}

/**
 * Keeps one child running for each key. A child that ends by itself starts again after a pause that
 * grows with each crash, until the key is given up.
 */
export class WatcherManager {
  readonly #options: Required<WatcherManagerOptions>;
  readonly #entries = new Map<string, Entry>();
  /** The pending kill of each child that was told to end. */
  readonly #kills = new Map<Child, NodeJS.Timeout>();
  #isStopping = false;

  constructor(options: WatcherManagerOptions) {
    this.#options = {
      onChange: () => {},
      now: Date.now,
      baseDelayMs: 1_000,
      maxDelayMs: 60_000,
      stableMs: 30_000,
      maxConsecutiveCrashes: 10,
      killTimeoutMs: 5_000,
      ...options,
    };
  }

  /** Runs exactly these keys. Those that were stopped or given up get a new chance. */
  setRepos(keys: readonly string[]): void {
    this.#isStopping = false;
    for (const entry of [...this.#entries.values()]) {
      if (!keys.includes(entry.key)) this.#remove(entry);
    }
    for (const key of new Set(keys)) {
      const entry = this.#entries.get(key) ?? { key, state: "stopped", startedAt: 0, crashes: 0 };
      this.#entries.set(key, entry);
      if (entry.state === "running" || entry.state === "backoff") continue;
      entry.crashes = 0;
      this.#start(entry);
    }
  }

  states(): Map<string, WatcherState> {
    return new Map([...this.#entries.values()].map(({ key, state }) => [key, state]));
  }

  /** Settles when every child that runs now has ended. */
  async stopAll(): Promise<void> {
    this.#isStopping = true;
    await Promise.all([...this.#entries.values()].map((entry) => this.#stop(entry)));
  }

  #stop(entry: Entry): Promise<void> | undefined {
    clearTimeout(entry.restartTimer);
    const { child } = entry;
    if (!child) {
      this.#setState(entry, "stopped");
      return undefined;
    }
    clearTimeout(this.#kills.get(child));
    this.#kills.set(
      child,
      setTimeout(() => child.kill("SIGKILL"), this.#options.killTimeoutMs),
    );
    child.kill("SIGTERM");
    return child.ended;
  }

  #remove(entry: Entry): void {
    clearTimeout(entry.restartTimer);
    this.#entries.delete(entry.key);
    entry.child?.kill("SIGTERM");
  }

  #start(entry: Entry): void {
    clearTimeout(entry.restartTimer);
    entry.startedAt = this.#options.now();
    try {
      const child = this.#options.spawn(entry.key);
      entry.child = child;
      void child.ended.then(() => this.#noteEnd(entry, child));
    } catch {
      this.#noteCrash(entry);
      return;
    }
    this.#setState(entry, "running");
  }

  #noteEnd(entry: Entry, child: Child): void {
    clearTimeout(this.#kills.get(child));
    this.#kills.delete(child);
    if (this.#entries.get(entry.key) !== entry) return;
    entry.child = undefined;
    if (this.#isStopping) this.#setState(entry, "stopped");
    else this.#noteCrash(entry);
  }

  #noteCrash(entry: Entry): void {
    const { now, stableMs, maxConsecutiveCrashes, baseDelayMs, maxDelayMs } = this.#options;
    const wasSound = now() - entry.startedAt >= stableMs;
    entry.crashes = wasSound ? 1 : entry.crashes + 1;
    if (entry.crashes >= maxConsecutiveCrashes) {
      this.#setState(entry, "failed");
      return;
    }
    const delayMs = Math.min(baseDelayMs * 2 ** (entry.crashes - 1), maxDelayMs);
    entry.restartTimer = setTimeout(() => this.#start(entry), delayMs);
    this.#setState(entry, "backoff");
  }

  #setState(entry: Entry, state: WatcherState): void {
    if (entry.state === state) return;
    entry.state = state;
    this.#options.onChange(entry.key, state);
  }
}
