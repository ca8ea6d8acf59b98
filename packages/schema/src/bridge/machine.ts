import { z } from "zod";
import { understoodList } from "../understood-list.ts";

const TextOrNull = z.string().nullable().catch(null);

/** This computer as a place that takes runs. */
export interface ThisMachine {
  runtimeId: string;
  name: string;
}

/** An agent on this computer, as the command-line tool detects it. */
export const DetectedHarness = z.object({
  id: z.string(),
  label: z.string(),
  /** It can start runs here now. */
  ready: z.boolean().catch(false),
  installed: z.boolean().catch(false),
  /** What is missing, in words; a command fixes "Not installed …" and "Not signed in …". */
  missing: TextOrNull,
  path: TextOrNull,
  app: z.object({ name: z.string(), path: z.string().optional() }).nullable().catch(null),
  /** Its sessions on this computer are captured. */
  saves: z.boolean().optional().catch(undefined),
});
export type DetectedHarness = z.infer<typeof DetectedHarness>;

/** A repository and agent whose runs may start on this computer. */
export const RuntimeApproval = z.object({
  /** "owner/name". */
  repository: z.string(),
  harness: z.string(),
  mode: z.string(),
  /** Empty when the tool recorded none. */
  approvedAt: z.string().catch(""),
});
export type RuntimeApproval = z.infer<typeof RuntimeApproval>;

/** This computer is registered to another account than the one signed in. */
export interface MachineConflict {
  registeredTo: string | null;
  signedInAs: string | null;
}

export interface MachineStatus {
  machine: ThisMachine | null;
  harnesses: DetectedHarness[];
  /** The last failure to reach the backend. */
  lastError: string | null;
  /** What the person has to mend before the runs of Local teams can start here. */
  hurdle?: string;
  /** How many runs it started lately. */
  started: number;
  /** The sessions whose runs wait for the person's yes on this computer. */
  awaiting: string[];
  conflict: MachineConflict | null;
  /** The process that takes this computer's runs in our place. */
  blockedBy?: { pid: number };
  state: "stopped" | "accepting" | "paused" | "starting" | "not-set-up";
}

/** A run that waits for the person's yes on this computer. */
export const WaitingRun = z.object({
  requestId: z.string(),
  /** The session that the run will be. */
  sessionId: z.string(),
  /** "owner/name". */
  repository: z.string(),
  harness: z.string(),
  mode: z.string(),
  /** What to record as the repository's mode when it is approved now. */
  defaultMode: z.string().optional(),
  /** The repository and agent are approved already. */
  approved: z.boolean(),
  /** The mode skips the agent's permission checks. */
  skips: z.boolean(),
  title: z.string(),
  /** All that the agent is told first. */
  prompt: z.string().optional(),
  /** The account that asks for the run; without one it is the person at this computer. */
  askedBy: z.string().optional(),
  /** What the mode means, as a clause after "and ". */
  modeMeans: z.string(),
});
export type WaitingRun = z.infer<typeof WaitingRun>;

/** The status file that the tool's `runtime` writes while it takes runs. */
export const RuntimeStatusRecord = z.object({
  runtimeId: z.string(),
  name: z.string(),
  accepting: z.boolean().catch(false),
  lastError: TextOrNull,
  hurdle: z.string().optional().catch(undefined),
  lastPollAt: z.string().optional().catch(undefined),
  started: understoodList(z.object({ sessionId: z.string() })).catch([]),
  awaiting: understoodList(WaitingRun).catch([]),
  harnesses: understoodList(
    DetectedHarness.extend({
      /** The commands that install the agent and sign it in. */
      help: z.object({ install: z.string(), signIn: z.string() }).optional().catch(undefined),
    }),
  ).catch([]),
  conflict: z.object({ registeredTo: TextOrNull, signedInAs: TextOrNull }).nullable().catch(null),
});
export type RuntimeStatusRecord = z.infer<typeof RuntimeStatusRecord>;
