import type { ShellState } from "../../shared/shell-state.ts";

/** The shell state on screen, always the one published last. */
export class ShellStates {
  #state: ShellState;
  readonly #listeners = new Set<() => void>();

  constructor(initial: ShellState) {
    this.#state = initial;
  }

  readonly current = (): ShellState => this.#state;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  /** A state that says nothing new changes nothing on screen. */
  readonly take = (next: ShellState): void => {
    if (JSON.stringify(next) === JSON.stringify(this.#state)) return;
    this.#state = next;
    for (const listener of this.#listeners) listener();
  };
}
