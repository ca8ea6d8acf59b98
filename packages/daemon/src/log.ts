import { appendFileSync, renameSync, statSync } from "node:fs";
import { printable } from "@quillmere/computer/printable.ts";

const MOST_BYTES = 5 * 1024 * 1024;

/** The daemon's log: plain lines in a file, with the one before it beside. Never a secret. */
export class DaemonLog {
  readonly #path: string;
  readonly #now: () => number;

  constructor(path: string, now: () => number) {
    this.#path = path;
    this.#now = now;
  }

  /** A log that cannot be written must not stop the daemon. */
  readonly line = (text: string): void => {
    try {
      const size = statSync(this.#path, { throwIfNoEntry: false })?.size ?? 0;
      if (size >= MOST_BYTES) renameSync(this.#path, `${this.#path}.1`);
      const at = new Date(this.#now()).toISOString();
      appendFileSync(this.#path, `${at} ${printable(text).trimEnd()}\n`, { mode: 0o600 });
    } catch {}
  };

  /** A fault of ours, with the place where it happened. */
  readonly fault = (error: unknown, where: string): void => {
    this.line(`${where}: ${error instanceof Error ? (error.stack ?? error.message) : error}`);
  };
}
