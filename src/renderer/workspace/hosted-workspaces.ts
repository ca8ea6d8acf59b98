import type { ShellState } from "../../shared/shell-state.ts";
import { accountOf } from "../lib/account.ts";
import { envOf, VIEW_NAMES, VIEW_NOTE } from "./view-words.ts";

export interface HostedWorkspaceChoice {
  id: string;
  /** What choosing it asks for: undefined for the sign-in's own workspace. */
  orgId?: string;
  name: string;
  detail: string;
  tooltip: string;
  selected: boolean;
}

/** The team behind the sign-in; never a Local team. */
export function hostedTeamName(state: ShellState): string | undefined {
  if (!accountOf(state)) return undefined;
  const shown = state.backend === "hosted" ? state.workspace.name : undefined;
  return (state.team?.name ?? shown)?.trim() || undefined;
}

/** None while the sign-in's own is the only one: the view as a whole is then the one choice. */
export function hostedWorkspaceChoices(state: ShellState): HostedWorkspaceChoice[] {
  const { backend, hostedWorkspace, hostedWorkspaces } = state;
  if (!accountOf(state) || hostedWorkspaces.every(({ signIn }) => signIn)) return [];
  const cloud = [VIEW_NAMES.hosted, envOf(state)].filter(Boolean).join(" ");
  return hostedWorkspaces.map(({ orgId, name, role, signIn }) => {
    const isShown = hostedWorkspace ? hostedWorkspace.orgId === orgId : signIn;
    return {
      id: orgId,
      orgId: signIn ? undefined : orgId,
      name,
      detail: [cloud, roleWord(role)].filter(Boolean).join(", "),
      tooltip: `Show ${name} in Quillmere's cloud. ${VIEW_NOTE}`,
      selected: backend === "hosted" && isShown,
    };
  });
}

/** The one on show, for a person in several. */
export const shownHostedWorkspace = (state: ShellState): string | undefined =>
  hostedWorkspaceChoices(state).find(({ selected }) => selected)?.id;

/** "org:admin" reads "admin". */
function roleWord(role: string | null): string | undefined {
  return role?.replace(/^org:/, "").trim().toLowerCase();
}
