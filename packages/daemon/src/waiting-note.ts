import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { localPaths } from "@quillmere/api-client/local-paths.ts";
import type { Admission, Backend } from "@quillmere/backend/backend.ts";
import { messagesWait } from "@quillmere/backend/sessions/waiting-messages.ts";
import { waitingFile } from "@quillmere/capture/claude-settings.ts";
import type { Environment } from "@quillmere/computer/environment.ts";

export interface WaitingNoteOptions {
  env: Environment;
  backend: Backend;
  admissions(): Admission[];
}

/**
 * A file that is there only while a message waits for an agent: the hook after each tool call looks
 * for it before it starts anything.
 */
export class WaitingNote {
  readonly #options: WaitingNoteOptions;
  readonly #path: string;
  #looks = 0;

  constructor(options: WaitingNoteOptions) {
    this.#options = options;
    this.#path = waitingFile(join(localPaths(options.env).dir, "capture"));
  }

  /** Brings the file in line with the stores. */
  async look(): Promise<void> {
    this.#looks += 1;
    const look = this.#looks;
    const someoneWaits = await this.#someoneWaits();
    // A store may take long to open: what a later look has seen counts.
    if (look !== this.#looks) return;
    if (someoneWaits) {
      mkdirSync(dirname(this.#path), { recursive: true, mode: 0o700 });
      writeFileSync(this.#path, "");
    } else {
      rmSync(this.#path, { force: true });
    }
  }

  async #someoneWaits(): Promise<boolean> {
    const { backend, admissions } = this.#options;
    for (const admission of admissions()) {
      // One store that cannot be opened must not hide the messages of the others.
      const context = await backend.contextFor(admission).catch(() => undefined);
      if (context && messagesWait(context.sql, context.now)) return true;
    }
    return false;
  }
}
