import { setTimeout as sleep } from "node:timers/promises";
import { messageOf } from "@quillmere/schema/words.ts";

/** After a failure. */
const TRY_AGAIN_MS = 60_000;

/** Does things again and again, each at its own pace, until it is stopped. */
export class Schedule {
  readonly #stopping = new AbortController();
  readonly #running: Promise<void>[] = [];
  readonly #log: (line: string) => void;

  constructor(log: (line: string) => void) {
    this.#log = log;
  }

  get signal(): AbortSignal {
    return this.#stopping.signal;
  }

  /**
   * The pause begins when the work is done; after a failure it is a minute at most. The same failure is
   * told once in a row.
   */
  every(pauseMs: number, name: string, work: () => Promise<unknown>): void {
    this.#running.push(this.#repeat(pauseMs, name, work));
  }

  async stop(): Promise<void> {
    this.#stopping.abort();
    await Promise.all(this.#running);
  }

  async #repeat(pauseMs: number, name: string, work: () => Promise<unknown>): Promise<void> {
    let trouble = "";
    while (!this.signal.aborted) {
      try {
        await work();
        trouble = "";
      } catch (error) {
        const reason = messageOf(error);
        if (reason !== trouble && !this.signal.aborted) this.#log(`${name}: ${reason}`);
        trouble = reason;
      }
      const waitMs = trouble ? Math.min(pauseMs, TRY_AGAIN_MS) : pauseMs;
      await sleep(waitMs, undefined, { signal: this.signal }).catch(() => undefined);
    }
  }
}
