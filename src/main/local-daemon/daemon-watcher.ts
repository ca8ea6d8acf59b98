import { messageOf } from "@quillmere/schema/words.ts";

const CHECK_MS = 3_000;
/** The waits after the first, second and further starts while nothing answers; the last one repeats. */
const BACKOFF_MS = [5_000, 15_000, 30_000, 60_000];
const UNHEALTHY_LIMIT = 3;
/** A stuck daemon gives way only when its heartbeat is old, so a restart takes its time. */
const RESTART_WAIT_MS = 20_000;

export type DaemonStatus = "up" | "down" | null;

export interface LocalDaemonWatcherDeps {
  /** Whether the daemon should run now. */
  watching: () => boolean;
  /** Something accepts a connection on its socket. */
  answers: () => Promise<boolean>;
  /** It answers its health check. */
  healthy: () => Promise<boolean>;
  /** Throws when there is nothing to start. */
  start: () => void;
  onStatus: (status: DaemonStatus) => void;
  /** A daemon that was up is found down. */
  onStopped: () => void;
  log: (line: string) => void;
  now?: () => number;
}

/** Keeps the Local daemon running while the windows live on it. */
export class LocalDaemonWatcher {
  readonly #deps: LocalDaemonWatcherDeps;
  readonly #now: () => number;
  /** Null: nobody watches. */
  #status: DaemonStatus = null;
  #isChecking = false;
  /** Starts since the daemon last answered, and when the next one may come. */
  #starts = 0;
  #nextStartAt = 0;
  /** Health checks without an answer, one after the other. */
  #unhealthy = 0;
  /** Until then a stuck daemon's restart is under way; 0 when none is. */
  #restartingUntil = 0;

  constructor(deps: LocalDaemonWatcherDeps) {
    this.#deps = deps;
    this.#now = deps.now ?? Date.now;
  }

  /** Checks now and then again and again; answers what ends that. */
  watch(intervalMs = CHECK_MS): () => void {
    void this.check();
    const timer = setInterval(() => void this.check(), intervalMs);
    timer.unref();
    return () => clearInterval(timer);
  }

  async check(): Promise<DaemonStatus> {
    const { watching, answers, healthy } = this.#deps;
    if (this.#isChecking) return this.#status;
    if (!watching()) return this.#becomeIdle();
    this.#isChecking = true;
    // One question is enough while all is well, which is nearly always.
    const isHealthy = await healthy().catch(() => false);
    const isThere = isHealthy || (await answers().catch(() => false));
    this.#isChecking = false;
    if (!watching()) return this.#becomeIdle();
    if (isHealthy) this.#noteHealthy();
    else if (isThere) this.#noteStuck();
    else this.#noteGone();
    return this.#status;
  }

  #becomeIdle(): DaemonStatus {
    this.#startOver();
    this.#setStatus(null);
    return null;
  }

  #noteHealthy(): void {
    if (this.#restartingUntil > 0) this.#deps.log("Local daemon answers again");
    this.#startOver();
    this.#setStatus("up");
  }

  #noteGone(): void {
    this.#unhealthy = 0;
    this.#noteDown();
    const now = this.#now();
    if (now < this.#nextStartAt || now < this.#restartingUntil) return;
    this.#nextStartAt = now + (BACKOFF_MS[this.#starts] ?? BACKOFF_MS.at(-1) ?? 0);
    this.#starts += 1;
    this.#deps.log(`Local daemon is not answering; starting it (attempt ${this.#starts})`);
    this.#start("start");
  }

  #noteStuck(): void {
    this.#unhealthy += 1;
    if (this.#now() < this.#restartingUntil) return;
    if (this.#unhealthy < UNHEALTHY_LIMIT) {
      this.#deps.log(
        `Local daemon accepts connections but did not answer its health check (${this.#unhealthy} of ${UNHEALTHY_LIMIT})`,
      );
      return;
    }
    this.#noteDown();
    this.#unhealthy = 0;
    this.#restartingUntil = this.#now() + RESTART_WAIT_MS;
    this.#deps.log(
      `Local daemon accepts connections but has not answered ${UNHEALTHY_LIMIT} health checks in a row; restarting it`,
    );
    this.#start("restart");
  }

  #noteDown(): void {
    if (this.#status === "up") this.#deps.onStopped();
    this.#setStatus("down");
  }

  #start(act: "start" | "restart"): void {
    try {
      this.#deps.start();
    } catch (error) {
      this.#deps.log(`could not ${act} the Local daemon: ${messageOf(error)}`);
    }
  }

  #startOver(): void {
    this.#starts = 0;
    this.#nextStartAt = 0;
    this.#unhealthy = 0;
    this.#restartingUntil = 0;
  }

  #setStatus(status: DaemonStatus): void {
    if (status === this.#status) return;
    this.#status = status;
    this.#deps.onStatus(status);
  }
}
