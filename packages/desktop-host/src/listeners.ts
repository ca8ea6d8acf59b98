import type { Off } from "./host.ts";

/**
 * The listeners of one event, told in the order they came. When one fails, the others and whoever
 * tells them go on; its error rises by itself.
 */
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
      if (!this.#entries.has(entry)) continue;
      try {
        entry.listener(...told);
      } catch (error) {
        queueMicrotask(() => {
          throw error;
        });
      }
    }
  }
}

/** The listeners of several events, each by its name. */
export class NamedListeners<Name extends string, Told extends unknown[] = []> {
  readonly #events = new Map<Name, Listeners<Told>>();

  on(name: Name, listener: (...told: Told) => void): Off {
    const listeners = this.#events.get(name) ?? new Listeners<Told>();
    this.#events.set(name, listeners);
    return listeners.add(listener);
  }

  tell(name: Name, ...told: Told): void {
    this.#events.get(name)?.tell(...told);
  }
}
