/** The app tells every minute that it is open. */
const HEARD_MS = 150_000;
/** On battery, work that can wait does so, but not for ever. */
const LONGEST_WAIT_MS = 60 * 60 * 1000;

/** What the app tells about its person and the computer. */
export class AppPresence {
  readonly #now: () => number;
  #heardAt = 0;
  #onBattery = false;
  #isIdle = false;
  #waitsSince: number | undefined;

  constructor(now: () => number) {
    this.#now = now;
  }

  heard({ idle, onBattery }: { idle: boolean; onBattery: boolean }): void {
    this.#heardAt = this.#now();
    this.#onBattery = onBattery;
    this.#isIdle = idle;
  }

  get isOpen(): boolean {
    return this.#now() - this.#heardAt < HEARD_MS;
  }

  /** Whether nobody sits at this computer, as far as the app can tell. */
  get isAway(): boolean {
    return !this.isOpen || this.#isIdle;
  }

  /** Whether work that can wait may be done now. */
  mayWork(): boolean {
    if (!this.isOpen || !this.#onBattery) {
      this.#waitsSince = undefined;
      return true;
    }
    this.#waitsSince ??= this.#now();
    return this.#now() - this.#waitsSince >= LONGEST_WAIT_MS;
  }
}
