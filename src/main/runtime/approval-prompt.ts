import type { Dialogs } from "@quillmere/desktop-host/host.ts";
import type { WaitingRun } from "@quillmere/schema/bridge/machine.ts";
import { permissionModeLabel, skipModeRisk } from "@quillmere/schema/permission-modes.ts";
import { harnessById } from "@quillmere/session-runtime/harnesses.ts";

/** The buttons by their place. */
export const ALLOW = 0;
export const DECLINE = 1;
const NOT_NOW = 2;

export function approvalPrompt(
  { harness, repository, mode, modeMeans, skips, title, prompt, askedBy }: WaitingRun,
  machine: string,
): Parameters<Dialogs["ask"]>[0] {
  const run = `Run ${harnessById(harness)?.label ?? harness} in ${repository} on ${machine}`;
  const buttons = {
    quote: prompt ? { heading: `Asked by ${askedBy ?? "you"}`, text: prompt } : undefined,
    buttons: ["Allow", "Decline", "Not Now"],
    closeButton: NOT_NOW,
    comesUnasked: true,
  };
  if (skips) {
    return {
      kind: "warning",
      title: "Skip every permission check?",
      message: `${run} with ${permissionModeLabel(harness, mode)}?`,
      detail: `"${title}"\n\n${skipModeRisk(harness, mode)} This applies to this one run.`,
      ...buttons,
      defaultButton: NOT_NOW,
    };
  }
  return {
    kind: "question",
    title: "Run on this machine?",
    message: `${run}?`,
    detail: `"${title}"\n\nIt works in its own git worktree and ${modeMeans}. You approve each repository and agent once. Change its default mode or revoke it in Settings, under This Mac.`,
    ...buttons,
    defaultButton: ALLOW,
  };
}
