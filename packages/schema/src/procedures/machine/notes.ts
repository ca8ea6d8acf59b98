import { z } from "zod";
import { Distillate } from "../../distillate.ts";
import { IsoDateTime } from "../../events/envelope.ts";
import { ModelUsagePayload } from "../../events/models.ts";
import { SessionUpdate } from "../../session-status.ts";
import { harmlessTwice, mutation, query, SessionInput } from "../procedure.ts";

/** Sessions whose newest words no note has read. */
export interface UnreadSessions {
  sessions: { sessionId: string; harness: string | null }[];
  /** Today's limit for what notes may cost is reached. */
  isLimitReached: boolean;
}

/** What was said in a session, as far as a model needs it. */
export interface SessionWords {
  title: string | null;
  /** When something happened in it last. */
  until: string;
  /** Oldest first. Of a long session the middle is left out. */
  messages: { eventId: string; at: string; role: "person" | "agent"; text: string }[];
}

const Note = SessionInput.extend({
  distillate: Distillate,
  update: SessionUpdate.nullable(),
  /** The newest message that was read, and when something had happened last. */
  basisEventId: z.string().min(1).max(64),
  until: IsoDateTime,
});
export type SessionNote = z.infer<typeof Note>;

/** What a call of a model was for: only notes count towards their daily limit. */
export const ModelUse = ModelUsagePayload.omit({ workspaceId: true }).extend({
  purpose: z.enum(["notes", "assistant"]),
  /** Of notes: the version of memory that they are for. */
  version: z.string().max(60).optional(),
});
export type ModelUse = z.infer<typeof ModelUse>;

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
  "notes.modelUsed": harmlessTwice(mutation(ModelUse).answers<null>()),
};
