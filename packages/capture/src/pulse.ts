import { setTimeout as sleep } from "node:timers/promises";

export interface PulseOptions {
  pauseMs: number;
  /** Answers whether there is more to do. After a failure it is tried again. */
  work(): Promise<boolean>;
  onTrouble(error: unknown): void;
  signal: AbortSignal;
}

/** Work that comes again and again while there is some. At rest it does not even wake the process. */
export class Pulse {
  readonly #options: PulseOptions;
  #isWanted = false;
  #beating: Promise<void> | undefined;

  constructor(options: PulseOptions) {
    this.#options = options;
  }

  /** There is something to do, after a pause. */
  wake(): void {
    this.#isWanted = true;
    this.#beating ??= this.#beat();
  }

  async settled(): Promise<void> {
    await this.#beating;
  }

  async #beat(): Promise<void> {
    const { pauseMs, work, onTrouble, signal } = this.#options;
    while (this.#isWanted && !signal.aborted) {
      await sleep(pauseMs, undefined, { signal }).catch(() => undefined);
      if (signal.aborted) return;
      this.#isWanted = false;
      const hasMore = await work().catch((error) => {
        onTrouble(error);
        return true;
      });
      // It may also have been woken while it worked.
      if (hasMore) this.#isWanted = true;
    }
    // Not a moment later: whoever wakes it from here on has to begin anew.
    this.#beating = undefined;
  }
}
