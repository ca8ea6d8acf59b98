import { type FSWatcher, watch } from "node:fs";
import { basename, join } from "node:path";
import { errorCode } from "@quillmere/computer/files/error-code.ts";

/** How the system says that it has no more watches to give. */
const NO_MORE = new Set<unknown>(["ENOSPC", "EMFILE"]);

/** Tells of changes in folders, as far as the system does. A folder that goes is forgotten. */
export class FolderWatch {
  readonly #watchers = new Map<string, FSWatcher>();
  readonly #onChange: (path: string) => void;

  constructor(onChange: (path: string) => void) {
    this.#onChange = onChange;
  }

  has(folder: string): boolean {
    return this.#watchers.has(folder);
  }

  /** Answers whether the folder was not watched before. Throws when the system has no more watches. */
  add(folder: string): boolean {
    if (this.#watchers.has(folder)) return false;
    try {
      const watcher = watch(folder, (_event, name) => this.#tell(folder, name ?? ""));
      watcher.on("error", () => this.#remove(folder));
      this.#watchers.set(folder, watcher);
      return true;
    } catch (error) {
      if (NO_MORE.has(errorCode(error))) throw error;
      // It has gone again.
      return false;
    }
  }

  stop(): void {
    for (const folder of this.#watchers.keys()) this.#remove(folder);
  }

  /** The last word of a folder that goes is its own name. Another one may stand in its place already. */
  #tell(folder: string, name: string): void {
    const isGone = name === basename(folder);
    if (isGone) this.#remove(folder);
    this.#onChange(isGone ? folder : join(folder, name));
  }

  #remove(folder: string): void {
    this.#watchers.get(folder)?.close();
    this.#watchers.delete(folder);
  }
}
