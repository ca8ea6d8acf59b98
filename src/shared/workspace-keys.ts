import type { HostedWorkspaceChoice } from "./app-config.ts";
import {
  hostedWorkspaceOrg,
  localWorkspaceOrg,
  type ShellState,
  windowWorkspaceOrg,
} from "./shell-state.ts";

/** Keys the screens of the workspace shown, with their tabs. On hosted, each account has its own. */
export function screensKey(state: ShellState): string {
  if (state.backend === "local") return sidebarWidthKey(state);
  const account = state.hostedAccount?.id ?? "signed-out";
  return joined("hosted", originOf(state.apiUrl), account, hostedWorkspaceOrg(state));
}

/** Keys the sidebar width of the workspace shown, in the app's settings. */
export function sidebarWidthKey(state: ShellState): string {
  if (state.backend === "local") return joined("local", localWorkspaceOrg(state));
  return joined("hosted", originOf(state.apiUrl), hostedWorkspaceOrg(state));
}

/** Every tab set that the account in view may have on hosted, and the one from before accounts had their own. */
export function hostedTabKeys(state: ShellState, choice: HostedWorkspaceChoice | null): string[] {
  const hosted = { ...state, backend: "hosted" as const };
  const chosen = choice && { orgId: choice.orgId, name: "" };
  const workspaces = state.hostedAccount ? [null, ...state.hostedWorkspaces, chosen] : [];
  const keys = workspaces.map((hostedWorkspace) => screensKey({ ...hosted, hostedWorkspace }));
  return [...new Set(keys), sidebarWidthKey({ ...hosted, hostedWorkspace: null })];
}

/** Keys what a window keeps for one workspace: recent places, open groups and half-written words. */
export function shellWorkspaceKey(state: ShellState): string {
  const org = windowWorkspaceOrg(state);
  return `${state.backend}:${state.apiUrl ?? ""}${org ? `:${org}` : ""}`;
}

/** Keys what the session lists keep for one workspace: seen marks and filters. */
export function sessionsWorkspaceKey(state: ShellState): string {
  if (localWorkspaceOrg(state)) return shellWorkspaceKey(state);
  return `${state.backend}:${hostedWorkspaceOrg(state) ?? state.workspace.id ?? "default"}`;
}

function originOf(apiUrl: string | null): string {
  return apiUrl === null ? "none" : (URL.parse(apiUrl)?.origin ?? apiUrl);
}

function joined(...parts: (string | null)[]): string {
  return parts.filter((part) => part !== null).join(":");
}
