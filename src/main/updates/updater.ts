import type { UpdateStatus } from "@quillmere/schema/bridge/updates.ts";
import { MacStaging, type StagingOutcome } from "./mac-staging.ts";
import type { UpdateClient } from "./update-client.ts";
import { updateErrorMessage } from "./update-words.ts";

const CHECK_EVERY_MS = 3_600_000;
const FOCUS_RECHECK_MS = 900_000;

export interface UpdaterOptions {
  /** Nothing for a build that does not update itself. */
  client: UpdateClient | undefined;
  initial: UpdateStatus;
  platform: string;
  onStatus: (status: UpdateStatus) => void;
  /** For the day's usage counts. */
  onFailure: () => void;
  log: (line: string) => void;
  now?: () => number;
}

/** Keeps the app current by itself, and tells where that stands. */
export class Updater {
  readonly #options: UpdaterOptions;
  readonly #now: () => number;
  readonly #staging: MacStaging | undefined;
  #status: UpdateStatus;
  #lastCheckAt = Number.NEGATIVE_INFINITY;

  constructor(options: UpdaterOptions) {
    const { client, platform, log } = options;
    this.#options = options;
    this.#now = options.now ?? Date.now;
    this.#status = options.initial;
    if (!client) return;
    if (platform === "darwin") {
      const setStatus = (status: UpdateStatus) => this.#setStatus(status);
      this.#staging = new MacStaging({ setStatus, log, restage: () => void this.check() });
    }
    this.#follow(client);
  }

  /** Looks now and then every hour, for as long as the app runs. */
  start(): void {
    if (!this.#options.client) return;
    void this.check();
    setInterval(() => void this.check(), CHECK_EVERY_MS).unref();
  }

  get status(): UpdateStatus {
    return this.#status;
  }

  /** Answers the status once the feed was read. Never fails. */
  async check(): Promise<UpdateStatus> {
    const { client } = this.#options;
    if (client) {
      this.#lastCheckAt = this.#now();
      // Its failures arrive as an event.
      await client.check().catch(() => {});
    }
    return this.#status;
  }

  /** Ends the app and starts the downloaded build. */
  install(): void {
    this.#options.client?.installNow();
  }

  /** A window came to the front: after a quiet spell that is a good moment to look. */
  onFocus(): void {
    const isQuiet = this.#status.status === "idle" || this.#status.status === "error";
    if (isQuiet && this.#now() - this.#lastCheckAt >= FOCUS_RECHECK_MS) void this.check();
  }

  /** Gives a build that is being prepared the time to be installed by this quit. */
  async beforeQuit(ms: number): Promise<StagingOutcome> {
    const outcome = (await this.#staging?.waitForStaged(ms)) ?? "nothing";
    if (outcome === "timeout") {
      const seconds = Math.round(ms / 1000);
      this.#options.log(
        `update not staged within ${seconds}s of quitting; it installs after the next launch instead`,
      );
    }
    return outcome;
  }

  #follow(client: UpdateClient): void {
    const { log, onFailure } = this.#options;
    client.on("checking", () => this.#setStatus({ status: "checking" }));
    client.on("available", ({ version }) => this.#setStatus({ status: "available", version }));
    client.on("none", () => this.#setStatus({ status: "idle" }));
    client.on("progress", ({ percent }) => {
      const whole = Math.min(100, Math.max(0, Math.round(percent)));
      this.#setStatus({ status: "downloading", percent: whole });
    });
    client.on("downloaded", ({ version }) => {
      if (this.#staging) this.#staging.downloaded(version);
      else this.#setStatus({ status: "ready", version });
    });
    client.on("staged", () => this.#staging?.staged());
    client.on("error", (error) => {
      onFailure();
      log(`update error: ${error.stack ?? error.message}`);
      this.#setStatus({ status: "error", message: updateErrorMessage(error) });
    });
  }

  #setStatus(status: UpdateStatus): void {
    this.#status = status;
    this.#options.onStatus(status);
  }
}
