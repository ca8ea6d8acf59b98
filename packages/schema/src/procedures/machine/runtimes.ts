import { z } from "zod";
import type { EventEnvelope } from "../../events/envelope.ts";
import { RuntimeId, RuntimeRecord } from "../../events/runtimes.ts";
import { harmlessTwice, mutation, query, SessionInput } from "../procedure.ts";
import type { SessionDocRow } from "../session-records.ts";

/** What came for a machine since its last poll: the events themselves. */
export interface RuntimeWork {
  requests: EventEnvelope[];
  stops: EventEnvelope[];
  answers: EventEnvelope[];
  messages: EventEnvelope[];
  cursor: string | null;
}

/** A doc that a session's agent works from. */
export interface SessionDocText extends SessionDocRow {
  /** Markdown, as it was saved last. */
  text: string;
}

export const machineRuntimeProcedures = {
  /**
   * Answers once a run is asked of the machine after the place `after` of its last poll, or when the
   * next poll is due.
   */
  "runtimes.await": query(z.object({ runtimeId: RuntimeId, after: z.string() })).answers<null>(),
  "runtimes.docs": query(SessionInput).answers<SessionDocText[]>(),
  /**
   * Renews the leases of `runs`. With `accepting` it is the machine's own poll; without, one run's:
   * then it answers only what concerns the named runs.
   */
  "runtimes.poll": harmlessTwice(
    mutation(
      z.object({
        runtimeId: RuntimeId,
        accepting: z.boolean().optional(),
        runs: z.array(z.string().min(1).max(100)).max(500),
        after: z.string().nullish(),
      }),
    ).answers<RuntimeWork>(),
  ),
  "runtimes.register": harmlessTwice(
    mutation(RuntimeRecord.omit({ principalId: true })).answers<null>(),
  ),
};
