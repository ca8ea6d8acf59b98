import { pinnedBackend } from "@quillmere/api-client/local-device.ts";
import type { HostedWorkspaceChoice } from "../../shared/app-config.ts";
import {
  type Backend,
  clampSidebarWidth,
  type HostedWorkspaceOption,
  type LocalTeamOption,
  type ShellAuth,
  type ShellState,
  type ShellUser,
} from "../../shared/shell-state.ts";
import type { ShellFacts } from "./shell-facts.ts";
import { isReady } from "./sign-in-state.ts";

/** A whole new state. What belongs to the hosted service needs an account that is signed in there. */
export function baseState({
  facts,
  hostedAccount,
  ...shown
}: {
  backend: Backend;
  facts: ShellFacts;
  auth: ShellAuth;
  hostedAccount: ShellUser | null;
  hostedWorkspace: LocalTeamOption | null;
  /** The web app of the hosted service. */
  teamWebUrl: string;
  webUrl: string;
  generation: number;
}): ShellState {
  return {
    backend: shown.backend,
    available: { local: facts.localAvailable, hosted: facts.hostedUrl !== null },
    pinned: pinnedBackend(facts.forced) ?? null,
    apiUrl: facts.hostedUrl,
    auth: shown.auth,
    hostedAccount,
    team: hostedAccount && { name: facts.teamName, webUrl: shown.teamWebUrl },
    localTeam: hostedAccount && facts.localTeam,
    localTeams: facts.localTeams,
    localWorkspace: facts.localPerTeam ? facts.localWorkspace : null,
    localPerTeam: facts.localPerTeam,
    localRepositoryCounts: facts.localRepositoryCounts,
    hostedWorkspaces: hostedAccount ? facts.hostedWorkspaces : [],
    hostedWorkspace: hostedAccount && shown.hostedWorkspace,
    deviceName: facts.deviceName,
    workspace: { id: null, name: null },
    ready: isReady(shown.backend, shown.auth, facts.localAvailable),
    generation: shown.generation,
    webUrl: shown.webUrl,
    sidebarWidth: clampSidebarWidth(undefined),
    ...(facts.machine && { machine: facts.machine }),
  };
}

/** The hosted workspace of a kept choice; null for the sign-in's own, also by another's choice. */
export function resolveHostedWorkspace(
  listed: HostedWorkspaceOption[],
  choice: HostedWorkspaceChoice | null,
  accountId: string | null,
): LocalTeamOption | null {
  if (choice === null || choice.userId !== accountId) return null;
  const chosen = listed.find(({ orgId }) => orgId === choice.orgId);
  return chosen && !chosen.signIn ? { orgId: chosen.orgId, name: chosen.name } : null;
}
