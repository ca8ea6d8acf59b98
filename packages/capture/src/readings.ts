import { errorCode } from "@quillmere/computer/files/error-code.ts";
import { messageOf } from "@quillmere/schema/words.ts";
import { FewAtOnce } from "./few-at-once.ts";
import type { Followed } from "./follow.ts";
import type { Source } from "./source.ts";

/** How long after a change a source counts as being written to. */
const LIVE_MS = 2 * 60 * 1000;
/** Hundreds of files may come at the same moment. Most are short, and wait for the log longest. */
export const MOST_AT_ONCE = 24;

export interface ReadingsOptions {
  follow(source: Source): Promise<Followed>;
  log(line: string): void;
  now(): number;
  signal: AbortSignal;
}

/** Reads each source whenever it changed, and never twice at the same time. */
export class Readings {
  readonly #options: ReadingsOptions;
  /** The stamp of each source when it was last read. */
  #seen = new Map<string, string>();
  /** Sources of repositories that this process does not capture. Another one may. */
  #foreign = new Set<string>();
  /** The latest sight of each source that waits to be read. */
  readonly #next = new Map<string, Source>();
  readonly #running = new Map<string, Promise<void>>();
  readonly #changedAt = new Map<string, number>();
  /** Subagents that wait for the call that started them. */
  readonly #orphans = new Set<string>();
  /** Something was read since, which may have started one of them. */
  #hasNews = false;
  readonly #few = new FewAtOnce(MOST_AT_ONCE);
  readonly #reported = new Set<string>();

  constructor(options: ReadingsOptions) {
    this.#options = options;
  }

  isNew({ key, stamp }: Source): boolean {
    return this.#seen.get(key) !== stamp;
  }

  isLive({ changedAt }: Source): boolean {
    return this.#options.now() - changedAt < LIVE_MS;
  }

  /** Paths that are being written to. */
  livePaths(): string[] {
    for (const [path, changedAt] of this.#changedAt) {
      if (this.#options.now() - changedAt >= LIVE_MS) this.#changedAt.delete(path);
    }
    return [...this.#changedAt.keys()];
  }

  /** Every source has to be asked again whose it is, also those that are being read now. */
  forget(): void {
    this.#seen = new Map();
    this.#foreign = new Set();
  }

  /** Whether some orphans are worth another reading. */
  reviveOrphans(): boolean {
    if (!this.#hasNews || this.#orphans.size === 0) return false;
    for (const key of this.#orphans) this.#seen.delete(key);
    this.#orphans.clear();
    this.#hasNews = false;
    return true;
  }

  /** Never rejects. A change while a source is being read is read right after. */
  async read(source: Source): Promise<void> {
    const { key, path, changedAt, earlier } = source;
    if (earlier && this.isNew(source)) await this.read(earlier);
    // Somebody else may have read it meanwhile.
    if (!this.isNew(source)) return this.#running.get(key);
    // A database holds many sessions.
    this.#changedAt.set(path, Math.max(changedAt, this.#changedAt.get(path) ?? 0));
    this.#next.set(key, source);
    const running = this.#running.get(key) ?? this.#readOn(key);
    this.#running.set(key, running);
    return running;
  }

  async settled(): Promise<void> {
    await Promise.all(this.#running.values());
  }

  async #readOn(key: string): Promise<void> {
    for (let source = this.#take(key); source; source = this.#take(key)) {
      await this.#few.run(() => this.#follow(source));
    }
    this.#running.delete(key);
  }

  #take(key: string): Source | undefined {
    const source = this.#next.get(key);
    this.#next.delete(key);
    return source && this.isNew(source) ? source : undefined;
  }

  async #follow(source: Source): Promise<void> {
    const [seen, foreign] = [this.#seen, this.#foreign];
    try {
      const outcome = foreign.has(source.key) ? "foreign" : await this.#options.follow(source);
      if (outcome === "foreign") foreign.add(source.key);
      if (outcome === "orphan") this.#orphans.add(source.key);
      if (outcome === "done") this.#hasNews = true;
      if (outcome !== "later") seen.set(source.key, source.stamp);
    } catch (error) {
      this.#report(source.key, error);
    }
  }

  /** One line for a source, however often it fails. The rest goes on. */
  #report(key: string, error: unknown): void {
    const isExpected = this.#options.signal.aborted || errorCode(error) === "ENOENT";
    if (isExpected || this.#reported.has(key)) return;
    this.#reported.add(key);
    this.#options.log(`${key} could not be read: ${messageOf(error)}`);
  }
}
