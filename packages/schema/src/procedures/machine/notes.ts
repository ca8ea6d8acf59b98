import { z } from "zod";
import { Distillate, DistilledClaim } from "../../distillate.ts";
import { IsoDateTime } from "../../events/envelope.ts";
import { MemoryPublishedPayload, MemoryUnpublishedPayload } from "../../events/memory.ts";
import { ModelUsagePayload } from "../../events/models.ts";
import { ClaimTypeName } from "../../memory-claims.ts";
import { SessionUpdate } from "../../session-status.ts";
import type { MemorySettingsView, OneMemory } from "../memory.ts";
import { harmlessTwice, mutation, NoInput, query, SessionInput } from "../procedure.ts";

/** Sessions whose newest words a version of memory has not read. */
export interface UnreadSessions {
  sessions: { sessionId: string; harness: string | null; version: string }[];
  /** What notes may still cost today, in US dollars. */
  leftUsd: number;
}

/** One thing that a session tells, and the messages that state it. */
const NotedClaim = DistilledClaim.extend({ type: ClaimTypeName });

/** What was said in a session, as far as a model needs it. */
export interface SessionWords {
  title: string | null;
  /** When something happened in it last. */
  until: string;
  /** Oldest first. Of a long session the middle is left out. */
  messages: { eventId: string; at: string; role: "person" | "agent"; text: string }[];
}

const version = z.string().min(1).max(60);

const Note = SessionInput.extend({
  /** The version of memory that it was written for. */
  version,
  distillate: Distillate,
  update: SessionUpdate.nullable(),
  /** The newest message that was read, and when something had happened last. */
  basisEventId: z.string().min(1).max(64),
  until: IsoDateTime,
  /** What detailed notes hold besides. */
  claims: z.array(NotedClaim).max(100).default([]),
});
export type SessionNote = z.infer<typeof Note>;

/** What a call of a model was for: only notes count towards their daily limit. */
export const ModelUse = ModelUsagePayload.omit({ workspaceId: true }).extend({
  purpose: z.enum(["notes", "assistant"]),
  /** Of notes: the version of memory that they are for. */
  version: version.optional(),
});
export type ModelUse = z.infer<typeof ModelUse>;

/** What reads sessions here, and for how much. */
export const MemoryModel = z.object({
  isThere: z.boolean(),
  /** By version, in US dollars for one session. */
  prices: z.record(z.string(), z.number()),
  /** The prices were paid here, and not taken from a list. */
  isMeasured: z.boolean(),
});
export type MemoryModel = z.infer<typeof MemoryModel>;

/** A memory that its person lets others know of. */
export interface ShareableMemory extends OneMemory {
  statement: string;
  type: string;
  sessionId: string;
  /** Where the session worked, as its computer named it. */
  repository: string | null;
  harness: string | null;
  /** Event ids. */
  cites: string[];
}

/** What a computer's model writes about its person's sessions. */
export const noteProcedures = {
  /** Newest first. Their agent is done, or has been quiet for a while. */
  "notes.unread": query(
    z.object({
      /** Only sessions that one of these ran. */
      harnesses: z.array(z.string()).max(20).optional(),
      limit: z.int().min(1).max(100),
    }),
  ).answers<UnreadSessions>(),
  "notes.words": query(SessionInput).answers<SessionWords>(),
  "notes.write": harmlessTwice(mutation(Note).answers<null>()),
  /** It is tried again. */
  "notes.failed": harmlessTwice(mutation(SessionInput.extend({ version })).answers<null>()),
  /** "memory.settings" for a given model: it counts through every session. */
  "notes.settings": query(MemoryModel).answers<MemorySettingsView>(),
  "notes.shareable": query(NoInput).answers<ShareableMemory[]>(),
  /** It is in a repository's git now, for the people who hold its key. */
  "notes.published": mutation(MemoryPublishedPayload.omit({ workspaceId: true })).answers<null>(),
  "notes.unpublished": mutation(
    MemoryUnpublishedPayload.omit({ workspaceId: true }),
  ).answers<null>(),
  "notes.modelUsed": harmlessTwice(mutation(ModelUse).answers<null>()),
};
