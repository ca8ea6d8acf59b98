import type { DetectedHarness } from "@quillmere/schema/bridge/machine.ts";
import type { RepositoryChoice, WorkspaceOption } from "@quillmere/schema/bridge/repositories.ts";
import { agentSaves, BUILT_IN_AGENT } from "../settings/harness-words.ts";

/** The agents whose own plan can pay for writing memories. */
const SUBSCRIPTION_AGENTS = new Map([
  ["claude-code", "Claude Code"],
  ["codex", "Codex"],
]);

/** The agents whose earlier sessions are counted for a repository. Those of others come in, too. */
const COUNTED_AGENTS = ["claude-code", "codex"];

/** The Local workspaces that a repository can save to: Personal first, then each Local team. */
export interface LocalWorkspaceChoices {
  options: readonly WorkspaceOption[];
  /** Preselected for a new repository; "" for none. */
  initial: string;
  /** Names the empty choice, where there is one. */
  unchosen?: string;
  /** What choosing a workspace changes for the other repositories. */
  note?: string;
}

type ExistingWorkspace = Pick<RepositoryChoice, "localWorkspace" | "localWorkspaceName">;

/** Whether an agent that people run saves its sessions here already. */
export const anyAgentReady = (harnesses: readonly DetectedHarness[] = []): boolean =>
  harnesses.some((harness) => harness.id !== BUILT_IN_AGENT && agentSaves(harness));

/** How many earlier sessions there are to bring in; undefined when not all of them are counted. */
export function earlierSessions(
  picked: readonly { sessions?: number }[],
  harnesses: readonly DetectedHarness[] = [],
): number | undefined {
  const others = harnesses.filter(({ id }) => !COUNTED_AGENTS.includes(id));
  if (anyAgentReady(others) || picked.some(({ sessions }) => sessions === undefined)) {
    return undefined;
  }
  return picked.reduce((sum, { sessions = 0 }) => sum + sessions, 0);
}

/** Only who has a choice is asked. */
export const asksLocalWorkspace = (
  choices: LocalWorkspaceChoices | undefined,
): choices is LocalWorkspaceChoices => choices !== undefined && choices.options.length > 1;

/** What one repository can choose from. It starts on the workspace that it saves to already. */
export function localWorkspaceRow(
  { localWorkspace, localWorkspaceName }: ExistingWorkspace,
  { options, initial }: LocalWorkspaceChoices,
): Pick<LocalWorkspaceChoices, "options" | "initial"> {
  if (!localWorkspace) return { options, initial };
  const isListed = options.some(({ orgId }) => orgId === localWorkspace);
  const own = { orgId: localWorkspace, name: localWorkspaceName ?? localWorkspace };
  return { options: isListed ? options : [...options, own], initial: localWorkspace };
}

/** A repository that stays where it saves names no workspace: nothing moves then. */
export function localWorkspacePlanField(
  { localWorkspace }: ExistingWorkspace,
  chosen: string,
): { workspace?: string } {
  return chosen === "" || chosen === localWorkspace ? {} : { workspace: chosen };
}

/** The agents whose plan could write memories, as "Claude Code or Codex". A key comes first. */
export function subscriptionOffer(
  harnesses: readonly DetectedHarness[] | undefined,
  hasLocalKey: boolean,
): string | undefined {
  if (hasLocalKey || !harnesses) return undefined;
  const names = harnesses.flatMap(({ id, ready }) => (ready && SUBSCRIPTION_AGENTS.get(id)) || []);
  return names.join(" or ") || undefined;
}

/** Who has just joined a team starts with it. */
export function withJoinedTeam(
  choices: LocalWorkspaceChoices | undefined,
  joined: WorkspaceOption | undefined,
): LocalWorkspaceChoices | undefined {
  const isOffered = choices?.options.some(({ orgId }) => orgId === joined?.orgId);
  return choices && joined && isOffered ? { ...choices, initial: joined.orgId } : choices;
}
