import { z } from "zod";
import { mutation, NoInput, neverBatched, query } from "./procedure.ts";

/** What the reader's agents got out of the workspace's memory since Monday. */
export interface Recap {
  /** A memory counts once for each session that was given it. */
  memoriesUsed: number;
  sessionsHelped: number;
  /** How many of those memories came from somebody else. */
  fromTeammates: number;
  teammates: { name: string }[];
  /** The reader's sessions that began. */
  sessionsSaved: number;
}

/** An answer from memory with the events that state it, at least one. */
export interface RecallResult {
  content: string;
  citations: {
    sourceEventId: string;
    session?: { entityId: string; sessionId: string; title: string | null };
  }[];
}

/** One way to write notes from sessions. */
export interface MemoryVersion {
  key: string;
  /** What it writes, in the plural. It reads well in lower case, too. */
  label: string;
  usdPerHundredSessions: number;
}

/** Versions by their keys; null where there is none. */
export interface MemorySlots {
  /** Everybody's recall returns its notes. */
  active: string | null;
  /** Its notes are written as well, and shown to nobody. */
  shadow: string | null;
}

/** A named choice of versions. */
export interface MemorySetup extends MemorySlots {
  id: string;
  label: string;
  /** A sentence. */
  description: string;
  /** Every workspace starts with it. */
  recommended: boolean;
}

export interface MemoryProgress {
  key: string;
  /** Sessions, as all that follows but the notes. */
  read: number;
  waitingSessions: number;
  /** There are more than that. */
  waitingCapped: boolean;
  /** Sessions that could not be read, and will be tried again. */
  failed: number;
  /** Notes that are stored, and those of them that no search finds. */
  stored: number;
  notSearchable: number;
}

/** How memory is set up and how far it has come. Every count leaves out what the reader may not see. */
export interface MemorySettingsView extends MemorySlots {
  versions: MemoryVersion[];
  /** In the order to show them in. */
  setups: MemorySetup[];
  /** By version: the new sessions that it has not read. */
  waitingByVersion: Record<string, { sessions: number; capped: boolean }>;
  /** The sessions that are older than memory. */
  history: {
    sessions: number;
    capped: boolean;
    /** For reading them once. */
    usd: number;
    /** Session ids. */
    unread: string[];
    requested: { at: string; by: { name: string } | null } | null;
  } | null;
  progress: MemoryProgress[];
  /** Versions out of use whose notes are still there. */
  kept: { key: string; stored: number }[];
  /** What was written and cannot be found yet. */
  search: { pending: number; pendingCapped: boolean; lagMs: number | null };
  /** Nobody has changed it. */
  isDefault: boolean;
  changedAt: string;
  changedBy: { name: string } | null;
  servedToYou: number;
  /** Sentences that are shown as they are. */
  authorityNote: string;
  switchNote: string;
  costBasis: string;
}

/** "derived": written from what a session says, and gone when that goes. */
const MemoryKind = z.enum(["remembered", "derived"]);
const OneMemory = z.object({ id: z.string().min(1).max(64), kind: MemoryKind });
export type OneMemory = z.infer<typeof OneMemory>;

export interface MemoryReviewRow extends OneMemory {
  statement: string;
  type: string | null;
  session: { title: string | null } | null;
  at: string;
  mine: boolean;
  by: string | null;
  shareable: boolean;
}

export interface MomentEntry {
  eventId: string;
  who: string;
  sessionTitle: string | null;
  at: string;
  text: string;
}

/** What a memory cites, as far as the reader may see it, and what was said just before. */
export interface MemoryMoment {
  before: MomentEntry[];
  cited: MomentEntry[];
}

const version = z.string().min(1).max(60).nullable();

export const memoryProcedures = {
  /** Records what the person wants, and sends nothing anywhere. */
  "memory.markShareable": mutation(OneMemory.extend({ shareable: z.boolean() })).answers<null>(),
  "memory.moment": query(OneMemory).answers<MemoryMoment>(),
  /** Asks for the sessions that are older than memory. */
  "memory.readHistory": mutation(NoInput).answers<null>(),
  /** The best first. */
  "memory.recall": neverBatched(
    query(
      z.object({
        query: z.string().max(1000, "The question is longer than 1,000 characters. Shorten it."),
        limit: z.int().min(1).max(50).default(10),
      }),
    ).answers<RecallResult[]>(),
  ),
  "memory.recap": query(NoInput).answers<Recap>(),
  /** The newest first. */
  "memory.review": neverBatched(
    query(NoInput).answers<{ memories: MemoryReviewRow[]; truncated: boolean }>(),
  ),
  "memory.settings": neverBatched(query(NoInput).answers<MemorySettingsView>()),
  "memory.setUp": mutation(z.object({ active: version, shadow: version })).answers<null>(),
};
