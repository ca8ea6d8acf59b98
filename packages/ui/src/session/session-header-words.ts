import { backgroundWaitLine } from "@quillmere/schema/activity.ts";
import type { RunModeView, Worktree } from "../conversation/fold/run.ts";
import type { ConversationStatus } from "../conversation/fold/view.ts";
import { duration, timeAgo } from "../format/time.tsx";
import type { Tone } from "../marks/run-dot.tsx";
import { type Background, backgroundTooltip } from "./run-stop-controls.tsx";

const STATUS: Record<ConversationStatus, { label: string; tone: Tone }> = {
  needs_input: { label: "Your turn", tone: "wait" },
  working: { label: "Working", tone: "run" },
  background: { label: "In background", tone: "run" },
  ended: { label: "Ended", tone: "open" },
  idle: { label: "Not running", tone: "open" },
};

/** How a session's run stands. Times are ISO 8601. */
export interface RunStanding {
  status: ConversationStatus;
  /** A requested run has not started yet. */
  starting?: boolean;
  background?: Background;
  runStartedAt?: string | null;
  runEndedAt?: string | null;
  /** When the agent spoke last. */
  lastAgentAt?: string | null;
}

export interface StandingWords {
  label: string;
  tone: Tone;
  title?: string;
  /** How long the run goes on. */
  elapsed?: string;
  /** How long it waits for the person. */
  age?: string;
}

export function standingWords(run: RunStanding, now: number): StandingWords {
  const { status, starting, background, runStartedAt, runEndedAt, lastAgentAt } = run;
  const words = STATUS[status];
  if (starting) return { ...words, label: "Starting" };
  if (status === "background" && background) {
    const line = backgroundWaitLine(background.jobs, now);
    return line ? { ...words, label: line, title: backgroundTooltip(background, now) } : words;
  }
  if (status === "working" && runStartedAt) {
    const elapsed = duration(runStartedAt, runEndedAt ?? new Date(now).toISOString());
    return { ...words, elapsed };
  }
  if (status === "needs_input" && lastAgentAt) return { ...words, age: timeAgo(lastAgentAt, now) };
  return words;
}

/** "owner/name" of a remote in any form; undefined when nothing is left of it. */
export function repositoryLabel(repository: string): string | undefined {
  const path = repository
    .trim()
    .replace(/\.git$/, "")
    .replace(/^[a-z][a-z0-9+.-]*:\/\/[^/]*\//i, "")
    .replace(/^[^@/\s]+@[^:/\s]+:/, "")
    .replace(/\/+$/, "");
  return path.split("/").slice(-2).join("/") || undefined;
}

export function worktreeTitle({ branch, checkout }: Worktree, folder?: string | null): string {
  const where = folder ? `Runs in its own worktree at ${folder}.` : "Runs in its own worktree.";
  return `${where} ${checkout} does not have these edits until you merge ${branch}. Click to copy the branch name.`;
}

export const modeLabel = ({ label, requested }: RunModeView): string =>
  requested ? `${label}, not ${requested}` : label;
