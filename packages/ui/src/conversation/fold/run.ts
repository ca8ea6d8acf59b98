import {
  type BackgroundJob,
  BackgroundJobKind,
  BackgroundJobOutcome,
  type SettledJob,
} from "@quillmere/schema/events/runs.ts";
import {
  permissionModeLabel,
  permissionModeLine,
  runModeFallbackLine,
} from "@quillmere/schema/permission-modes.ts";
import { type Fields, fieldsOf, isFields, listOf, textOf } from "../../live/fields.ts";

/** How a run's permission mode reads. */
export interface RunModeView {
  label: string;
  line: string;
  /** Why the run does not use the mode that was asked for. */
  fallback?: string;
  /** The label of that mode. */
  requested?: string;
}

/** What a run waits for after its agent's turn. */
export interface BackgroundSet {
  jobs: readonly BackgroundJob[];
  /** When the oldest job began. */
  since: string;
  /** When the run stops waiting. */
  deadlineAt?: string;
}

export interface Worktree {
  branch: string;
  checkout: string;
}

/** The latest run of a session. */
export interface ConversationRun {
  /** "starting": a machine was asked to run it. "declined": the machine did not. */
  phase: "none" | "starting" | "running" | "declined" | "ended";
  runId?: string;
  endedReason?: string;
  cwd?: string;
  host?: string;
  startedAt?: string;
  endedAt?: string;
  /** "owner/name" */
  repository?: string;
  /** Set when the run works beside the person's checkout. */
  worktree?: Worktree;
  mode?: RunModeView;
  background?: BackgroundSet;
}

export function modeOf(
  harness: string,
  mode: string | undefined,
  requested?: string,
  reason?: string,
): RunModeView | undefined {
  if (!mode) return undefined;
  return {
    label: permissionModeLabel(harness, mode),
    line: permissionModeLine(harness, mode),
    ...(requested && {
      fallback: runModeFallbackLine(harness, requested, mode, reason),
      requested: permissionModeLabel(harness, requested),
    }),
  };
}

/** The jobs that a run says it waits on. */
export function backgroundOf(payload: Fields): BackgroundSet | undefined {
  const jobs = listOf(payload.jobs).flatMap(jobOf);
  const [since] = jobs.map(({ startedAt }) => startedAt).toSorted();
  if (since === undefined) return undefined;
  const { deadlineAt } = payload;
  return { jobs, since, ...(typeof deadlineAt === "string" && { deadlineAt }) };
}

function jobOf(entry: unknown): BackgroundJob[] {
  const { id, label, startedAt, kind, command, pr } = fieldsOf(entry);
  if (typeof id !== "string" || typeof label !== "string" || typeof startedAt !== "string") {
    return [];
  }
  return [
    {
      id,
      label,
      startedAt,
      kind: BackgroundJobKind.safeParse(kind).data ?? "other",
      ...(typeof command === "string" && { command }),
      ...(typeof pr === "number" && Number.isInteger(pr) && pr > 0 && { pr }),
    },
  ];
}

/** The jobs that a run says are over. */
export function settledOf(payload: Fields): SettledJob[] {
  return listOf(payload.settled).flatMap((entry) => {
    const { id, label, outcome } = fieldsOf(entry);
    const known = BackgroundJobOutcome.safeParse(outcome).data;
    if (typeof id !== "string" || typeof label !== "string" || !known) return [];
    return [{ id, label, outcome: known }];
  });
}

export function worktreeOf(placement: Fields): Worktree | undefined {
  const { branch, checkout } = fieldsOf(placement.worktree);
  const worktree = { branch: textOf(branch), checkout: textOf(checkout) };
  return worktree.branch && worktree.checkout
    ? { branch: worktree.branch, checkout: worktree.checkout }
    : undefined;
}

export function repositoryOf({ repository }: Fields): string | undefined {
  const name = isFields(repository) ? repository.fullName : undefined;
  return typeof name === "string" ? name : undefined;
}
