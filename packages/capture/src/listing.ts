import { setTimeout as sleep } from "node:timers/promises";
import { messageOf } from "@quillmere/schema/words.ts";
import type { Agent } from "./agent.ts";
import { existingFolder } from "./find.ts";
import { FolderWatch } from "./folder-watch.ts";
import type { Source } from "./source.ts";

const IMPORTED_MS = 30 * 24 * 60 * 60 * 1000;
const RELIST_MS = 100;

export interface ListingOptions {
  agents: readonly Agent[];
  signal: AbortSignal;
  now(): number;
  log(line: string): void;
  /** A session was written to. */
  onChange(source: Source): void;
  /** New folders may hold sessions: all are worth another listing. Never rejects. */
  onNewFolder(): Promise<void>;
}

/** Finds what the agents wrote in the last weeks and, once it watches, hears what they write now. */
export class Listing {
  readonly #options: ListingOptions;
  readonly #watch = new FolderWatch((path) => void this.#hear(path));
  #isWatching = false;
  #isWatchless = false;
  #hasNewFolders = false;
  #relisting: Promise<void> | undefined;

  constructor(options: ListingOptions) {
    this.#options = options;
  }

  /** The system has no more watches to give: only a listing tells of new sessions. */
  get isWatchless(): boolean {
    return this.#isWatchless;
  }

  /** Watches the folders of all that is found from now on. */
  start(): void {
    this.#isWatching = true;
  }

  async stop(): Promise<void> {
    await this.#relisting;
    this.#watch.stop();
  }

  /** The sessions of the last weeks, the newest first. */
  async find(): Promise<Source[]> {
    const found = await Promise.all(this.#options.agents.map((agent) => agent.find()));
    const folders = found.flatMap((one) => one.folders);
    // Nobody tells of what was written between the listing and the watching.
    if (this.#isWatching && (await this.#watchAll(folders))) return this.find();
    return found
      .flatMap(({ sources }) => sources)
      .filter((source) => this.#isRecent(source))
      .sort((one, other) => other.changedAt - one.changedAt);
  }

  /** Tells of the sessions at a path. Answers whether there are any. */
  async lookAt(path: string): Promise<boolean> {
    const found = await Promise.all(this.#options.agents.map((agent) => agent.at(path)));
    // A database that changed holds old sessions, too.
    for (const source of found.flat()) if (this.#isRecent(source)) this.#options.onChange(source);
    return found.flat().length > 0;
  }

  #isRecent({ changedAt }: Source): boolean {
    return this.#options.now() - changedAt < IMPORTED_MS;
  }

  /** Answers whether some were not watched before. */
  async #watchAll(folders: string[]): Promise<boolean> {
    if (this.#isWatchless) return false;
    const places = this.#options.agents.flatMap((agent) => agent.places);
    const nearest = await Promise.all(places.map(existingFolder));
    try {
      return [...folders, ...nearest].filter((folder) => this.#watch.add(folder)).length > 0;
    } catch (error) {
      this.#isWatchless = true;
      this.#options.log(`New sessions are found once a minute only: ${messageOf(error)}`);
      return false;
    }
  }

  /** A change that is no session's may be a new folder with sessions in it. */
  async #hear(path: string): Promise<void> {
    const { agents, signal } = this.#options;
    if (signal.aborted || (await this.lookAt(path))) return;
    const isPlace = (place: string) => path.startsWith(place) || place.startsWith(path);
    const isOurs = agents.some(({ places }) => places.some(isPlace));
    if (!isOurs || this.#watch.has(path) || (await existingFolder(path)) !== path) return;
    this.#hasNewFolders = true;
    this.#relisting ??= this.#relist();
  }

  /** Lists anew, and once more if folders came meanwhile. */
  async #relist(): Promise<void> {
    while (this.#hasNewFolders && !this.#options.signal.aborted) {
      await sleep(RELIST_MS);
      this.#hasNewFolders = false;
      await this.#options.onNewFolder();
    }
    this.#relisting = undefined;
  }
}
