import { messageOf } from "@quillmere/schema/words.ts";
import type { OutboxEntry } from "./entry.ts";
import type { OutboxFolder, QueuedFile } from "./folder.ts";
import { ProgressReport } from "./progress.ts";

/** How many queued entries past the first one a batch may look at. */
const BATCH_LOOKAHEAD = 256;

export type SendOutcome =
  | { status: "sent" }
  /** Refused for good. */
  | { status: "reject"; reason: string }
  /** It belongs to an account that cannot send now. */
  | { status: "park" }
  /** A passing failure, such as no connection. */
  | { status: "retry"; reason: string };

export type Send = (entry: OutboxEntry) => Promise<SendOutcome>;

/** Whether the next entry can travel in the one built so far. */
export type CoalesceStep =
  { kind: "stop" } | { kind: "skip" } | { kind: "merged"; entry: OutboxEntry };

export interface FlushOptions {
  /** How many entries to settle at most. */
  max?: number;
  coalesce?: (built: OutboxEntry, next: OutboxEntry) => CoalesceStep;
}

export interface FlushReport {
  /** Another process is sending. */
  skipped: boolean;
  sent: number;
  quarantined: number;
  parked: number;
  remaining: number;
  /** Entries that travelled in another one. */
  batched?: number;
  /** Why the flush stopped before the end. */
  stoppedOn?: string;
}

interface Batch {
  names: string[];
  entry: OutboxEntry;
}

/** Sends the queue in order, while no other process does. */
export async function flushOutbox(
  folder: OutboxFolder,
  send: Send,
  options: FlushOptions,
  now: () => number,
): Promise<FlushReport> {
  const report = { skipped: false, sent: 0, quarantined: 0, parked: 0 };
  const release = folder.takeLock(now);
  if (!release) return { ...report, skipped: true, remaining: folder.names().length };
  const flush = new Flush(folder, send, options, new ProgressReport(folder.dir, now));
  try {
    await flush.run(release.isHeld);
  } finally {
    flush.progress.end();
    release();
  }
  return { ...flush.report, remaining: folder.names().length };
}

class Flush {
  readonly report: Omit<FlushReport, "remaining"> = {
    skipped: false,
    sent: 0,
    quarantined: 0,
    parked: 0,
  };
  readonly progress: ProgressReport;
  readonly #folder: OutboxFolder;
  readonly #send: Send;
  readonly #options: FlushOptions;
  /** What was queued at the start; the rest waits for the next flush. */
  readonly #names: string[];
  readonly #read = new Map<string, QueuedFile>();
  readonly #sentNames = new Set<string>();
  /** Entries of a refused batch, which are sent one by one to find the bad one. */
  readonly #alone = new Set<string>();
  readonly #parkedOwners = new Set<string>();

  constructor(folder: OutboxFolder, send: Send, options: FlushOptions, progress: ProgressReport) {
    this.#folder = folder;
    this.#send = send;
    this.#options = options;
    this.progress = progress;
    this.#names = folder.names();
  }

  /** `mayGoOn` turns false when another process takes over. */
  async run(mayGoOn: () => boolean): Promise<void> {
    for (const [place, name] of this.#names.entries()) {
      if (this.#sentNames.has(name)) continue;
      if (this.#room() <= 0 || !mayGoOn()) return;
      const file = await this.#fileOf(name);
      this.#read.delete(name);
      if (file.kind === "broken") this.#quarantine(name, file.why);
      if (file.kind !== "entry") continue;
      if (file.entry.owner && this.#parkedOwners.has(file.entry.owner)) {
        this.report.parked += 1;
        continue;
      }
      if (!(await this.#settle(place, name, file.entry))) return;
    }
  }

  /** Answers false when the flush must stop here. */
  async #settle(place: number, name: string, head: OutboxEntry): Promise<boolean> {
    const batch = await this.#batchFrom(place, name, head);
    const outcome = await this.#attempt(batch.entry);
    switch (outcome.status) {
      case "sent":
        this.#remove(batch);
        return true;
      case "reject":
        if (batch.names.length > 1) {
          for (const refused of batch.names) this.#alone.add(refused);
          return this.#settle(place, name, head);
        }
        this.#quarantine(name, `refused by the server: ${outcome.reason}`);
        return true;
      case "park":
        if (head.owner) this.#parkedOwners.add(head.owner);
        this.report.parked += 1;
        return true;
      case "retry":
        this.report.stoppedOn = outcome.reason;
        return false;
    }
  }

  async #attempt(entry: OutboxEntry): Promise<SendOutcome> {
    try {
      return await this.#send(entry);
    } catch (error) {
      return { status: "retry", reason: messageOf(error) };
    }
  }

  async #batchFrom(place: number, name: string, head: OutboxEntry): Promise<Batch> {
    const { coalesce } = this.#options;
    const batch: Batch = { names: [name], entry: head };
    if (!coalesce || this.#alone.has(name)) return batch;
    for (const next of this.#names.slice(place + 1, place + 1 + BATCH_LOOKAHEAD)) {
      if (batch.names.length >= this.#room()) break;
      if (this.#sentNames.has(next)) continue;
      const file = await this.#fileOf(next);
      if (file.kind !== "entry") break;
      const step = coalesce(batch.entry, file.entry);
      if (step.kind === "skip") continue;
      // Nothing that could join may overtake one that must go alone.
      if (step.kind === "stop" || this.#alone.has(next)) break;
      batch.names.push(next);
      batch.entry = step.entry;
    }
    return batch;
  }

  /** How many entries may still be settled. */
  #room(): number {
    const { max = Number.POSITIVE_INFINITY } = this.#options;
    return max - this.report.sent - this.report.quarantined;
  }

  async #fileOf(name: string): Promise<QueuedFile> {
    const file = this.#read.get(name) ?? (await this.#folder.read(name));
    this.#read.set(name, file);
    return file;
  }

  #remove({ names }: Batch): void {
    for (const name of names) {
      this.#folder.remove(name);
      this.#sentNames.add(name);
      this.#read.delete(name);
    }
    this.report.sent += names.length;
    if (names.length > 1) this.report.batched = (this.report.batched ?? 0) + names.length - 1;
    this.progress.update(this.report.sent);
  }

  #quarantine(name: string, reason: string): void {
    this.#folder.quarantine(name, reason);
    this.report.quarantined += 1;
  }
}
