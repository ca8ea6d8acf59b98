import type { EventType } from "@quillmere/schema/events/types.ts";
import type { PathAnswer, PathInput } from "@quillmere/schema/procedures/contract.ts";
import type { ActivityBoard } from "./live/activity-board.ts";
import type { DocBoard } from "./live/doc-board.ts";
import type { Ports } from "./ports.ts";
import type { Procedures } from "./routers/procedures.ts";
import type { ActOptions, ActPayload } from "./store/acts.ts";
import type { StoredEvent } from "./store/event-log.ts";
import type { Sql } from "./store/sql.ts";

type Calls = <Path extends keyof Procedures & string>(
  path: Path,
  input: PathInput<Procedures, Path>,
) => Promise<PathAnswer<Procedures, Path>>;

/** The workspace that a store holds. */
export interface Workspace {
  tenantId: string;
  workspaceId: string;
  /** Local: on this computer alone. Hosted: with a cloud side, memberships and connections. */
  side: "local" | "hosted";
  /** Of a hosted workspace or a Local team; null for Personal. */
  name: string | null;
  /** Personal, on a computer that shares all of Local with one team. */
  isSharedWithTeam?: boolean;
  /** The caller among them. On Personal the caller alone. */
  members: Member[];
}

export interface Member {
  principalId: string;
  name: string | null;
}

/** Who asks. No input ever names an author: the caller is the actor of every event. */
export interface Caller {
  principalId: string;
  /** Ids that the person had here before they signed in: what these did is theirs. */
  formerIds?: string[];
  name: string | null;
  isAdmin: boolean;
}

export interface ReadContext {
  sql: Sql;
  workspace: Workspace;
  caller: Caller;
  now: number;
}

export interface WriteContext extends ReadContext {
  /** Writes an act of the caller into the log and the read models; answers the event's id. */
  append<Type extends EventType>(
    type: Type,
    payload: ActPayload<Type>,
    options?: ActOptions,
  ): string;
  /** Brings what was added to the log into the read models before the commit, perhaps with more. */
  foldLater(added: readonly StoredEvent[]): void;
}

/** What a procedure reaches on the main thread. */
export interface MainContext extends ReadContext {
  /** As in a write, for what was done first in the world outside. */
  append<Type extends EventType>(
    type: Type,
    payload: ActPayload<Type>,
    options?: ActOptions,
  ): Promise<string>;
  /** Tells after each write that changed something in the store. Answers what ends it. */
  onChange(listener: () => void): () => void;
  /** Another procedure, as the same caller. */
  call: Calls;
  activity: ActivityBoard;
  openDocs: DocBoard;
  /** By runtime: when it last polled. The store learns of it less often. */
  machinesSeen: Map<string, string>;
  ports: Ports;
  /** A ticket for one stream of a channel, as "session:<id>". */
  ticketFor(channel: string): string;
}
