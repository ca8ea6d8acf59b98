import type { HarnessEffort } from "@quillmere/schema/events/runtimes.ts";
import type { IssueDispatchContext } from "./new-session-view.ts";

/** The picked level, or what the model does without one. */
export function effortChipValue(
  levels: readonly HarnessEffort[],
  picked: string | undefined,
  defaultLevel: string | undefined,
): string {
  const labelOf = (wanted: string | undefined) =>
    levels.find(({ value }) => value === wanted)?.label;
  const chosen = labelOf(picked);
  if (chosen) return chosen;
  const standard = labelOf(defaultLevel) ?? "Default";
  return standard.toLowerCase() === "default" ? standard : `${standard} (default)`;
}

export interface AgentStart {
  issueRef: string;
  targetKind: "cloud" | "runtime";
  repository?: string;
  noRepository: boolean;
  context?: IssueDispatchContext;
}

/** With what an agent starts that works on an issue. */
export function agentGets(start: AgentStart): string {
  const { issueRef, targetKind, repository, noRepository, context } = start;
  const gets = `The agent gets ${issueRef} and its brief`;
  if (repository) {
    return `${gets}, in a ${targetKind === "cloud" ? "clone" : "worktree"} of ${repository}.`;
  }
  if (targetKind === "runtime") return `${gets}. Pick the repository it works in.`;
  if (noRepository) return `${gets}, in an empty folder.`;
  const connected = context?.connectedRepositories;
  if (connected?.length === 0) {
    return "No repository is connected. An admin connects GitHub in Settings, under Integrations, or choose No repository.";
  }
  if (connected?.length === 1) return `${gets}, in a clone of ${connected[0]}.`;
  return `${gets}. Pick the repository it works in, or choose No repository.`;
}
