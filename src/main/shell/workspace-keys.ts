import type { HostedWorkspaceChoice } from "../../shared/app-config.ts";
import {
  type Backend,
  hostedWorkspaceOrg,
  localWorkspaceOrg,
  type ShellState,
} from "../../shared/shell-state.ts";

interface ShownWorkspace {
  backend: Backend;
  apiUrl: string | null;
  localOrg: string | null;
  /** The hosted workspace shown by choice. */
  hostedOrg: string | null;
}

/** Keys the sidebar width of a workspace in the app's settings. */
export function sidebarWidthKey({ backend, apiUrl, localOrg, hostedOrg }: ShownWorkspace): string {
  if (backend === "local") return joined("local", localOrg);
  return joined("hosted", originOf(apiUrl), hostedOrg);
}

/** Keys a tab set. On hosted, each account has its own. */
export function tabsKeyFor(shown: ShownWorkspace, accountId: string | null): string {
  if (shown.backend === "local") return sidebarWidthKey(shown);
  return joined("hosted", originOf(shown.apiUrl), accountId ?? "signed-out", shown.hostedOrg);
}

/** Every tab set that the account in view may have on hosted, and the one from before accounts had their own. */
export function hostedTabKeys(state: ShellState, choice: HostedWorkspaceChoice | null): string[] {
  const hosted = { backend: "hosted", apiUrl: state.apiUrl, localOrg: null } as const;
  const orgs = [null, ...state.hostedWorkspaces.map(({ orgId }) => orgId), choice?.orgId ?? null];
  const account = state.hostedAccount;
  const keys = account
    ? orgs.map((hostedOrg) => tabsKeyFor({ ...hosted, hostedOrg }, account.id))
    : [];
  return [...new Set(keys), sidebarWidthKey({ ...hosted, hostedOrg: null })];
}

export function shownWorkspace(state: ShellState): ShownWorkspace {
  return {
    backend: state.backend,
    apiUrl: state.apiUrl,
    localOrg: localWorkspaceOrg(state),
    hostedOrg: hostedWorkspaceOrg(state),
  };
}

function originOf(apiUrl: string | null): string {
  return apiUrl === null ? "none" : (URL.parse(apiUrl)?.origin ?? apiUrl);
}

function joined(...parts: (string | null)[]): string {
  return parts.filter((part) => part !== null).join(":");
}
