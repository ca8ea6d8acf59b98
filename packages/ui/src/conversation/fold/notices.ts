import { backgroundSettledLine } from "@quillmere/schema/activity.ts";
import type { SettledJob } from "@quillmere/schema/events/runs.ts";
import { isSilenceEnding } from "@quillmere/schema/session-ending.ts";
import { type Fields, fieldsOf, textOf } from "../../live/fields.ts";
import type { EndedInput, RunInput } from "./input.ts";
import type { NoticeItem } from "./item.ts";
import { type RunModeView, worktreeOf } from "./run.ts";

/** What a notice says; where it stands is the reducer's. */
export type NoticeWords = Pick<NoticeItem, "fact" | "text" | "tone"> &
  Partial<
    Pick<NoticeItem, "actorPrincipalId" | "runtimeId" | "prompt" | "askedBy" | "isConfirmed">
  >;

const DECLINED: ReadonlyMap<string, string> = new Map([
  ["no_checkout", "Could not start: the repository is not checked out on that machine"],
  ["harness_missing", "Could not start: that harness is not installed there"],
  ["not_approved", "Could not start: the run was not approved on that machine"],
  ["cancelled", "Cancelled before it started"],
]);

export const interruptedNotice = (actorPrincipalId: string | null): NoticeWords => ({
  fact: "interrupted",
  text: "stopped the turn",
  tone: "neutral",
  actorPrincipalId,
});

export const endedNotice = ({ reason }: EndedInput): NoticeWords => ({
  fact: "ended",
  text: isSilenceEnding(reason)
    ? "Quillmere stopped hearing from this session"
    : "The session ended",
  tone: "neutral",
});

export function requestedNotice({ payload, actorPrincipalId }: RunInput): NoticeWords {
  const { runtimeName, name, host, runtimeId, prompt, resume } = payload;
  const machine = textOf(runtimeName) ?? textOf(name) ?? textOf(host) ?? "a machine";
  return {
    fact: "run_requested",
    text: `Sent to ${machine}`,
    tone: "wait",
    runtimeId: textOf(runtimeId),
    ...(!resume && { prompt: textOf(prompt), askedBy: actorPrincipalId }),
  };
}

export const declinedNotice = ({ detail, reason }: Fields): NoticeWords => ({
  fact: "run_declined",
  text: textOf(detail) ?? declinedText(textOf(reason)),
  tone: "fail",
});

function declinedText(reason: string | undefined): string {
  return (reason && DECLINED.get(reason)) || "Could not start";
}

export const refusedNotice = ({ detail }: Fields): NoticeWords => ({
  fact: "run_declined",
  text: textOf(detail) ?? "This workspace's cloud budget did not allow the agent to start",
  tone: "fail",
});

export function hostNotice({ text, tone }: Fields): NoticeWords | undefined {
  const said = textOf(text);
  if (!said) return undefined;
  const shown = tone === "error" ? "fail" : tone === "warn" ? "wait" : "neutral";
  return { fact: "run_notice", text: said, tone: shown };
}

export function startedNotice(payload: Fields, runtimeId: string | undefined): NoticeWords {
  const placement = fieldsOf(payload.placement);
  const isLocal = placement.kind === "local";
  const host = textOf(placement.host);
  const worktree = isLocal && worktreeOf(placement);
  const where = isLocal ? `Running on ${host ?? "this machine"}` : "Running in the cloud";
  return {
    fact: "run_started",
    text: worktree ? `${where}, on its own branch ${worktree.branch}` : where,
    tone: "run",
    ...(isLocal && { runtimeId }),
  };
}

export const modeNotice = ({ label, fallback }: RunModeView): NoticeWords => ({
  fact: "run_mode_changed",
  text: fallback ?? `Continuing in ${label}`,
  tone: fallback ? "wait" : "neutral",
});

export const settledNotice = ({ label, outcome }: SettledJob): NoticeWords => ({
  fact: "run_background",
  text: backgroundSettledLine(label, outcome),
  tone: outcome === "completed" || outcome === "stopped" ? "neutral" : "wait",
});

export function runEndedNotice(payload: Fields): NoticeWords {
  const reason = textOf(payload.reason);
  const detail = textOf(payload.detail);
  const isFailure = reason === "error" || reason === "abandoned" || reason === "host_shutdown";
  return {
    fact: "run_ended",
    text: runEndedText(reason, detail),
    tone: isFailure ? "fail" : "neutral",
  };
}

function runEndedText(reason: string | undefined, detail: string | undefined): string {
  switch (reason) {
    case "stopped":
      return detail ?? "The run was stopped";
    case "error":
      return detail ? `The run failed: ${detail}` : "The run failed";
    case "abandoned":
    case "host_shutdown":
      return "The run stopped responding";
    case "migrated":
      return "The run moved";
    default:
      return "The run finished";
  }
}

export function commandNotice({ payload, actorPrincipalId }: RunInput): NoticeWords | undefined {
  const { command, model } = payload;
  const text =
    command === "clear"
      ? "started the agent's context fresh"
      : command === "model" && `switched the model to ${textOf(model)}`;
  return text ? { fact: "command_issued", text, tone: "neutral", actorPrincipalId } : undefined;
}

export function stopNotice({ payload, actorPrincipalId }: RunInput): NoticeWords {
  const { jobs } = payload;
  if (!Array.isArray(jobs)) {
    return {
      fact: "stop_requested",
      text: "asked to stop the run",
      tone: "neutral",
      actorPrincipalId,
    };
  }
  const isOne = jobs.filter((job) => typeof job === "string").length === 1;
  return {
    fact: "background_stop_requested",
    text: isOne ? "asked to stop a background job" : "asked to stop the background jobs",
    tone: "neutral",
    actorPrincipalId,
  };
}
