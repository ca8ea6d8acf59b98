import type { PathAnswer, PathInput } from "@quillmere/schema/procedures/contract.ts";
import type { ActivityBoard } from "./live/activity-board.ts";
import type { DocBoard } from "./live/doc-board.ts";
import type { Ports } from "./ports.ts";
import type { ReadContext } from "./read-context.ts";
import type { Procedures } from "./routers/procedures.ts";
import type { AppendAct } from "./store/act.ts";
import type { StoredEvent } from "./store/event-log.ts";

type Calls = <Path extends keyof Procedures & string>(
  path: Path,
  input: PathInput<Procedures, Path>,
) => Promise<PathAnswer<Procedures, Path>>;

export interface WriteContext extends ReadContext {
  /** Writes an act of the caller into the log and the read models; answers the event's id. */
  append: AppendAct<string>;
  /** Brings what was added to the log into the read models before the commit, perhaps with more. */
  foldLater(added: readonly StoredEvent[]): void;
}

/** What a procedure reaches on the main thread. */
export interface MainContext extends ReadContext {
  /**
   * Writes one act of the caller, as in a write: for what was done first outside the store, such as at a
   * tracker.
   */
  append: AppendAct<Promise<string>>;
  /** Tells after each write that changed something in the store. Answers what ends it. */
  onChange(listener: () => void): () => void;
  /** A step of the store's own, in the thread that it belongs to. */
  perform<Answer>(path: string, input: unknown): Promise<Answer>;
  /** Another procedure, as the same caller. */
  call: Calls;
  activity: ActivityBoard;
  openDocs: DocBoard;
  /** When each machine last asked for runs, by its id. The store learns of it less often. */
  machinesSeen: Map<string, string>;
  ports: Ports;
  /** A ticket for one stream of a channel, as "session:<id>". */
  ticketFor(channel: string): string;
}
