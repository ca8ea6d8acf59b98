import type { Off } from "./host.ts";

/** The listeners of one event, told in the order they came. */
export class Listeners<Told extends unknown[] = []> {
  readonly #entries = new Set<{ listener: (...told: Told) => void }>();

  add(listener: (...told: Told) => void): Off {
    const entry = { listener };
    this.#entries.add(entry);
    return () => {
      this.#entries.delete(entry);
    };
  }

  tell(...told: Told): void {
    for (const entry of [...this.#entries]) {
      if (this.#entries.has(entry)) entry.listener(...told);
    }
  }
}
