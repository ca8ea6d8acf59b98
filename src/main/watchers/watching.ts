import type { ConfigFile } from "../shell/config-file.ts";
import type { Child } from "./child.ts";
import { WatcherManager, type WatcherState } from "./watcher-manager.ts";

export interface WatchingOptions {
  config: ConfigFile;
  spawn: (repo: string) => Child;
  /** Anything that the tray shows about it may have changed. */
  onChange: () => void;
}

/** The capture of the repositories in the app's own list. The person can pause it. */
export class Watching {
  readonly #options: WatchingOptions;
  readonly #watchers: WatcherManager;
  #isPaused = false;

  constructor(options: WatchingOptions) {
    this.#options = options;
    this.#watchers = new WatcherManager({ spawn: options.spawn, onChange: options.onChange });
  }

  get isPaused(): boolean {
    return this.#isPaused;
  }

  states(): WatcherState[] {
    return [...this.#watchers.states().values()];
  }

  /** Follows the list as it is now, unless the person has paused. */
  applyRepos(): void {
    if (!this.#isPaused) this.#watchers.setRepos(this.#options.config.current.repos);
    this.#options.onChange();
  }

  async togglePaused(): Promise<void> {
    this.#isPaused = !this.#isPaused;
    if (!this.#isPaused) {
      this.applyRepos();
      return;
    }
    this.#options.onChange();
    await this.#watchers.stopAll();
    this.#options.onChange();
  }

  stopAll(): Promise<void> {
    return this.#watchers.stopAll();
  }
}
