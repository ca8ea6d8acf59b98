import type { UpdateStatus } from "@quillmere/schema/bridge/updates.ts";

export type StagingOutcome = "nothing" | "staged" | "timeout";

export interface MacStagingOptions {
  setStatus: (status: UpdateStatus) => void;
  log: (line: string) => void;
  /** Has the client prepare the build once more. */
  restage: () => void;
}

const STALL_MS = 90_000;
const MAX_RETRIES = 2;
const FAILED =
  "The update downloaded but could not be prepared. Quillmere will try again when it next opens.";

/**
 * Follows how a downloaded build is prepared on a Mac: it is unpacked, the system checks its signature,
 * and only then does a quit install it.
 */
export class MacStaging {
  readonly #options: MacStagingOptions;
  #version: string | undefined;
  #stagedVersion: string | undefined;
  #retries = 0;
  #stallTimer: NodeJS.Timeout | undefined;
  #staged = Promise.withResolvers<void>();

  constructor(options: MacStagingOptions) {
    this.#options = options;
  }

  downloaded(version: string): void {
    clearTimeout(this.#stallTimer);
    if (version !== this.#version) this.#retries = 0;
    this.#version = version;
    if (version === this.#stagedVersion) {
      this.#options.setStatus({ status: "ready", version });
      return;
    }
    this.#options.setStatus({ status: "preparing", version });
    this.#stallTimer = setTimeout(() => this.#noteStall(version), STALL_MS).unref();
  }

  staged(): void {
    clearTimeout(this.#stallTimer);
    const version = this.#version;
    if (version === undefined) return;
    this.#stagedVersion = version;
    this.#options.log(`update ${version} staged; it installs when Quillmere quits`);
    this.#options.setStatus({ status: "ready", version });
    this.#staged.resolve();
    this.#staged = Promise.withResolvers();
  }

  async waitForStaged(ms: number): Promise<StagingOutcome> {
    if (this.#version === undefined) return "nothing";
    if (this.#version === this.#stagedVersion) return "staged";
    return new Promise((resolve) => {
      const timer = setTimeout(() => resolve("timeout"), ms).unref();
      void this.#staged.promise.then(() => {
        clearTimeout(timer);
        resolve("staged");
      });
    });
  }

  #noteStall(version: string): void {
    const { setStatus, log, restage } = this.#options;
    if (this.#retries >= MAX_RETRIES) {
      log(
        `update ${version} downloaded but Squirrel did not stage it after ${this.#retries} retries; the next launch tries again`,
      );
      setStatus({ status: "error", message: FAILED });
      return;
    }
    this.#retries += 1;
    log(
      `update ${version} not staged after ${STALL_MS / 1000}s; handing it to Squirrel again (retry ${this.#retries})`,
    );
    restage();
  }
}
