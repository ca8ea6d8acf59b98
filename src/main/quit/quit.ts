import type { Dialogs, System, Windows } from "@quillmere/desktop-host/host.ts";
import { say } from "../log.ts";
import { confirmQuit } from "./confirm-quit.ts";
import { bounded, type ShutdownSteps, shutdown } from "./shutdown.ts";

/** How long a quit waits for an update that is getting ready: asked for by the person, or a signal. */
const QUIT_STAGING_WAIT_MS = 45_000;
export const SIGNAL_STAGING_WAIT_MS = 10_000;

/** Pages keep what was typed a quarter of a second after the last key. */
const LAST_WORDS_MS = 400;
/** A busy backend may need a moment for what was changed last. */
const LAST_WRITES_MS = 3_000;
const FORCE_EXIT_AFTER_MS = 3_000;

export interface QuitOptions extends Pick<ShutdownSteps, "stop" | "waitForUpdate"> {
  windows: Pick<Windows, "all">;
  system: Pick<System, "exit">;
  ask: Dialogs["ask"];
  showAsked: Dialogs["bringForward"];
  countLiveRuns: () => Promise<number>;
  /** Settles once what the windows have sent is saved. */
  saveLast: () => Promise<unknown>;
  /** The person was asked, and keeps the app. */
  onStay: () => void;
  /** Ends the process for good, should its exit hang. */
  armExitWatchdog: (ms: number) => void;
}

/** The app's way out. Closing windows is none: the app lives on in the tray. */
export class Quit {
  readonly #options: QuitOptions;
  #why: "quit" | "signal" | undefined;
  #asked: Promise<boolean> | undefined;

  constructor(options: QuitOptions) {
    this.#options = options;
  }

  /** A quit is certain. */
  get isQuitting(): boolean {
    return this.#why !== undefined;
  }

  /** As at the end of the person's session. */
  get isBySignal(): boolean {
    return this.#why === "signal";
  }

  /** Whether the process may end right now. Else it ends later, once that is certain and all has stopped. */
  request(): boolean {
    if (this.isQuitting) return true;
    void this.ask();
    return false;
  }

  /** Asks the person when runs are live. Answers false when the app stays, to all who ask meanwhile. */
  ask(): Promise<boolean> {
    if (this.#asked !== undefined) this.#options.showAsked();
    this.#asked ??= this.#askOnce().finally(() => {
      this.#asked = undefined;
    });
    return this.#asked;
  }

  async #askOnce(): Promise<boolean> {
    const isCertain = await confirmQuit(this.#options.countLiveRuns, this.#options.ask);
    if (isCertain) await this.finish("quit", QUIT_STAGING_WAIT_MS);
    else this.#options.onStay();
    return isCertain;
  }

  /** No way back from here: the process exits with status 0, whatever hangs. */
  async finish(why: "quit" | "signal", updateWaitMs: number): Promise<void> {
    if (this.isQuitting) return;
    this.#why = why;
    const { windows, system, stop, saveLast, waitForUpdate, armExitWatchdog } = this.#options;
    const log = (line: string) => say(`[quit] ${line}`);
    log(`${why}: stopping`);
    for (const window of windows.all()) window.hide();
    const lastWords = new Promise((resolve) => setTimeout(resolve, LAST_WORDS_MS));
    await shutdown({ stop, waitForUpdate, updateWaitMs, log });
    await lastWords;
    await bounded("saving the last changes", saveLast, LAST_WRITES_MS, log);
    log("exiting");
    armExitWatchdog(FORCE_EXIT_AFTER_MS);
    system.exit(0);
  }
}
