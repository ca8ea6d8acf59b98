import { z } from "zod";
import { PermissionModeName } from "../permission-modes.ts";
import { inSession, trimmed } from "./fields.ts";
import { MessageAttachment } from "./messages.ts";
import { RunRepository } from "./runs.ts";

/** A person's machine that takes runs. Made once per machine. */
export const RuntimeId = z
  .string()
  .regex(/^rt_[A-Za-z0-9]{10,40}$/, "a runtime id is rt_ followed by letters and digits");
export type RuntimeId = z.infer<typeof RuntimeId>;

/** Neither side is "." or "..", since a checkout's path is made of them. */
export const RepositoryName = RunRepository.shape.fullName.refine(
  (name) => !/^\.{1,2}\//.test(name),
  { error: "a repository is owner/name" },
);
export type RepositoryName = z.infer<typeof RepositoryName>;

/** Becomes an argument of the harness's command line. */
export const EffortLevel = z
  .string()
  .regex(/^[a-z][a-z0-9_-]{0,39}$/, "an effort level is a lowercase word");
export type EffortLevel = z.infer<typeof EffortLevel>;

/** With `model`, the harness spells this level as a model of its own: run that one instead. */
export const HarnessEffort = z.object({
  value: EffortLevel,
  label: z.string().min(1).max(60),
  model: z.string().min(1).max(100).optional(),
});
export type HarnessEffort = z.infer<typeof HarnessEffort>;

export const HarnessModelOption = z.object({
  id: z.string().min(1).max(100),
  label: z.string().min(1).max(100),
  /** In order. Absent: the effort cannot be chosen. */
  efforts: z.array(HarnessEffort).max(10).optional(),
  defaultEffort: EffortLevel.optional(),
});
export type HarnessModelOption = z.infer<typeof HarnessModelOption>;

export const RuntimeHarness = z.object({
  id: z.string().min(1).max(40),
  installed: z.boolean(),
  /** Null when the machine cannot tell. */
  signedIn: z.boolean().nullable(),
  /** Absent: the machine did not say, and a run may be tried. */
  launchable: z.boolean().optional(),
  /** Absent: only the harness's own default is offered. */
  models: z.array(HarnessModelOption).max(200).optional(),
});
export type RuntimeHarness = z.infer<typeof RuntimeHarness>;

/** What a machine says of itself. Its owner comes from the sign-in, never from the request. */
export const RuntimeRecord = z.object({
  workspaceId: z.guid(),
  runtimeId: RuntimeId,
  principalId: z.guid(),
  name: trimmed(1, 80),
  host: z.string().min(1).max(255),
  platform: z.string().min(1).max(40),
  repositories: z.array(RepositoryName).max(200),
  harnesses: z.array(RuntimeHarness).max(20),
  accepting: z.boolean(),
});
export type RuntimeRecord = z.infer<typeof RuntimeRecord>;

const requestId = z.string().min(1).max(100);

export const RunRequestedPayload = z.object({
  ...inSession,
  requestId,
  runtimeId: RuntimeId,
  harness: z.string().min(1).max(40),
  model: z.string().min(1).max(100).optional(),
  effort: EffortLevel.optional(),
  repository: RunRepository,
  prompt: z.string().min(1).max(64_000),
  /** The files that the person sends with the prompt. */
  attachments: z.array(MessageAttachment).optional(),
  planFirst: z.boolean().optional(),
  /** Absent: the machine's own mode for this repository and harness. */
  permissionMode: PermissionModeName.optional(),
  /** "decide": the agent never waits for an answer; it chooses and says what it assumed. */
  questions: z.enum(["ask", "decide"]).optional(),
  /**
   * Wakes the same session with its context up to `after`. The run takes the messages posted
   * since, from `messageEventId` on; `prompt` then only serves as a title.
   */
  resume: z
    .object({
      after: z.string().min(1).max(100),
      messageEventId: z.string().min(1).max(100),
      /** Somebody has cleared the agent's context since the last run. */
      isCleared: z.literal(true).optional(),
    })
    .optional(),
  /** Not everybody in the workspace may read the session: no other workspace gets a copy. */
  isRestricted: z.literal(true).optional(),
});
export type RunRequestedPayload = z.infer<typeof RunRequestedPayload>;

export const RunDeclineReason = z.enum([
  "no_checkout",
  "harness_missing",
  "not_approved",
  "failed",
  "cancelled",
]);
export type RunDeclineReason = z.infer<typeof RunDeclineReason>;

export const RunDeclinedPayload = z.object({
  ...inSession,
  requestId,
  runtimeId: RuntimeId,
  reason: RunDeclineReason,
  detail: z.string().min(1).max(1000),
});
export type RunDeclinedPayload = z.infer<typeof RunDeclinedPayload>;

/** With `jobs`, stops those background jobs (all when empty) and leaves the run going. */
export const StopRequestedPayload = z.object({
  ...inSession,
  /** Null: whatever runs the session. */
  runId: z.string().min(1).max(100).nullable(),
  reason: trimmed(1, 500).optional(),
  jobs: z.array(z.string().min(1).max(200)).max(50).optional(),
});
export type StopRequestedPayload = z.infer<typeof StopRequestedPayload>;
