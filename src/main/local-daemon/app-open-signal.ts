import { localIntegrationsCall } from "@quillmere/api-client/daemon-actions.ts";
import type { Environment } from "@quillmere/computer/environment.ts";

const EVERY_MS = 60_000;
const ANSWER_MS = 5_000;
const IDLE_SECONDS = 300;

export interface AppOpenOptions {
  env: Environment;
  /** The windows show Local. */
  isLocal: () => boolean;
  hasWindow: () => boolean;
  /** Since the person's last input. */
  idleSeconds: () => Promise<number>;
  onBattery: () => Promise<boolean>;
}

/** Tells the Local daemon that the app is open: its work keeps pace with that. */
export class AppOpenSignal {
  readonly #options: AppOpenOptions;
  #timer: NodeJS.Timeout | undefined;

  constructor(options: AppOpenOptions) {
    this.#options = options;
  }

  start(): void {
    if (this.#timer) return;
    void this.tell();
    this.#timer = setInterval(() => void this.tell(), EVERY_MS).unref();
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
  }

  /** Answers whether the daemon heard it. Never fails. */
  async tell(): Promise<boolean> {
    const { env, isLocal, hasWindow, idleSeconds, onBattery } = this.#options;
    if (!isLocal() || !hasWindow()) return false;
    const signal = { idle: false, onBattery: false };
    try {
      signal.idle = (await idleSeconds()) >= IDLE_SECONDS;
      signal.onBattery = await onBattery();
      // What the desktop does not tell counts as no.
    } catch {}
    return localIntegrationsCall("appOpen", signal, { env, timeoutMs: ANSWER_MS }).then(
      () => true,
      () => false,
    );
  }
}
