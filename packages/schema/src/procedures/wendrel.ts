import { z } from "zod";
import { WendrelDispatchEdit, type WendrelTurnRecord } from "../assistant.ts";
import type { AgentQuestion } from "../events/runs.ts";
import { mutation, NoInput, query, SessionInput, typedText } from "./procedure.ts";
import type { RuntimeRow } from "./runtimes.ts";

/** What became of an Apply or a Decline. */
export type ProposalAnswer = { ok: true; output?: unknown } | { ok: false; message: string };

/** The output of an applied proposal that started a run. */
export interface StartedRun {
  sessionId: string;
  entityId: string;
  /** Why the run waits, when it does. */
  queued: string | null;
}

/** Where a run can go, and what it can work on. */
export interface DispatchOptionsAnswer {
  runtimes: RuntimeRow[];
  /** Harness ids; none without a cloud. */
  cloudHarnesses: string[];
  /** "owner/name". */
  repositories: string[];
  sampleRepositories: string[];
}

/** What a followed run waits for. */
export type FollowedAsk =
  | { kind: "plan"; requestId: string; plan?: string }
  | { kind: "question"; requestId: string; questions: AgentQuestion[] }
  | {
      kind: "permission";
      requestId: string;
      tool: string;
      title?: string;
      detail?: string;
      options: { id: string; label: string }[];
    };

/** How a run stands that a proposal started. */
export interface FollowedRun {
  status: "starting" | "running" | "needs_input" | "finished" | "did_not_start";
  entityId?: string;
  /** One sentence on where it stands. */
  detail?: string;
  mode?: { label: string; line: string };
  /** It went on in another mode than the one asked for. */
  modeFallback?: string;
  ask: FollowedAsk | null;
  /** A plan that waits for a review without an ask. */
  plan?: string;
  /** Markdown: what it said last, once it handed its turn back. */
  report?: string;
  /** Addresses. */
  pullRequests?: string[];
}

export interface TeamStateLine {
  sessionId: string;
  title: string;
  /** Its page in the app. */
  href?: string;
  who?: string;
  why?: string;
}

/** The sessions that a person would want to hear of first. */
export interface TeamState {
  needsYou: TeamStateLine[];
  inFlight: TeamStateLine[];
  changed: TeamStateLine[];
}

/** A message of a conversation with the assistant, as the log has it. */
export interface RecordedMessage {
  id: string;
  occurredAt: string;
  actorPrincipalId?: string;
  payload: {
    text?: string;
    role?: "user" | "assistant";
    messageId: string;
    wendrel?: WendrelTurnRecord;
  };
}

const Proposal = z.object({ threadId: z.guid(), proposalId: z.string().min(1).max(100) });

export const wendrelProcedures = {
  /** Works once: a second Apply gets the first output. */
  "wendrel.applyProposal": mutation(
    Proposal.extend({ edits: WendrelDispatchEdit.optional() }),
  ).answers<ProposalAnswer>(),
  "wendrel.capabilities": query(NoInput).answers<{
    /** None: the assistant cannot answer here. */
    model: string | null;
    cloudHarnesses: string[];
  }>(),
  "wendrel.declineProposal": mutation(Proposal).answers<ProposalAnswer>(),
  "wendrel.dispatchOptions": query(NoInput).answers<DispatchOptionsAnswer>(),
  /** The conversation with the assistant that started a session. */
  "wendrel.origin": query(SessionInput).answers<{
    sessionId: string;
    title: string | null;
  } | null>(),
  "wendrel.planDecision": mutation(
    SessionInput.extend({
      /** Absent: the newest open plan. */
      requestId: z.string().min(1).max(200).optional(),
      decision: z.enum(["approve", "changes", "cancel"]),
      feedback: typedText(4000, "The feedback").optional(),
    }),
  ).answers<null>(),
  "wendrel.runStatus": query(SessionInput.extend({ planFirst: z.boolean().optional() })).answers<
    ({ ok: true } & FollowedRun) | { ok: false }
  >(),
  "wendrel.steer": mutation(
    SessionInput.extend({ text: typedText(4000, "The message") }),
  ).answers<null>(),
  "wendrel.teamState": query(NoInput).answers<TeamState>(),
  /** A conversation's messages, oldest first. */
  "wendrel.thread": query(SessionInput).answers<RecordedMessage[]>(),
};
