import { changeHunks, WORKTREE_TOOL_NAME } from "@quillmere/changes/change-hunks.ts";
import { countChangedLines, type LineCounts } from "@quillmere/changes/line-diff.ts";
import { harnessKey, NATIVE_SESSION_AGENT } from "@quillmere/schema/agent-stamp.ts";
import type { FileChange, FileChangeKind } from "@quillmere/schema/file-changes.ts";
import { isHarnessId } from "@quillmere/schema/harnesses.ts";
import { agentIdentity } from "../marks/agents.ts";

/** Every sentence that a person reads about a single change. */

/** The agent's name. One that we don't know reads as it was stamped. */
export function agentLabel(agent: string | undefined): string {
  if (!agent) return "This agent";
  const harness = harnessKey(agent);
  // Our own agent has Claude's tools, and what they report.
  if (harness === NATIVE_SESSION_AGENT) return "Claude";
  return isHarnessId(harness) ? agentIdentity(harness).name : agent;
}

/** The changed lines of a change; none when nobody can prove a number, which is never shown as 0. */
export function countsFor(change: FileChange): LineCounts | undefined {
  if (change.lines) return change.lines;
  const hunks = changeHunks(change, 0);
  const isKnown =
    hunks.length > 0 ||
    (change.fidelity === "full" && change.old !== undefined) ||
    (change.fidelity === "result_only" && change.new !== undefined);
  return isKnown ? countChangedLines(hunks) : undefined;
}

/** What happened to a file, beside its path. */
export const KIND_BADGE: Readonly<Partial<Record<FileChangeKind, string>>> = {
  created: "Created",
  deleted: "Deleted",
  renamed: "Renamed",
  written: "Written",
};

/** What happened to which file, in one line. */
export function changeSummaryLabel({
  kind,
  path,
  previousPath = "",
}: Pick<FileChange, "kind" | "path" | "previousPath">): string {
  if (kind === "renamed") return `Renamed ${previousPath} to ${path}`;
  const did = { created: "Created", deleted: "Deleted", written: "Wrote", modified: "Edited" };
  return `${did[kind]} ${path}`;
}

/** Why a change shows less than the whole edit. */
export function fidelityNote(change: FileChange): string | undefined {
  if (change.fidelity === "binary") return "Binary or minified, not shown.";
  if (change.fidelity === "truncated") return truncatedNote(change);
  if (change.fidelity === "full" || change.kind === "created") return undefined;
  if (change.toolName === "Bash") {
    return "Written by a shell command, so there's no before-state to diff against.";
  }
  return `${agentLabel(change.agent)} reports the result, not the before-state, so no line-level diff is available.`;
}

function truncatedNote({ toolName, blobs }: FileChange): string {
  if (toolName !== WORKTREE_TOOL_NAME) {
    return "Truncated at capture: the full edit wasn't kept, so there's no diff to show.";
  }
  return blobs
    ? "Too large to send, so the diff stays in the repository on the machine that ran the session. Git counted its lines."
    : "Too large to keep the whole file, so there's no diff to show. Git counted its lines.";
}

/** Where a diff came from that the edit itself does not give. */
export function basisNote({ basis }: FileChange): string | undefined {
  return basis === "turn"
    ? "From git: everything that changed in this file during the turn, since the edit itself wasn't kept whole."
    : undefined;
}

/** For a change that has nothing else to show, so that an opened one is never empty. */
export function noContentNote({ kind }: FileChange): string {
  if (kind === "deleted") return "The file was deleted, so there are no lines to diff.";
  if (kind === "renamed") return "Renamed. No content change was reported.";
  return "No file content was reported for this change, only that it happened.";
}
