import type { AppConfig, HostedWorkspaceChoice } from "../../shared/app-config.ts";
import { type Backend, clampSidebarWidth, isStorableTabs } from "../../shared/shell-state.ts";

export function withPreferred(config: AppConfig, backend: Backend, isChosen: boolean): AppConfig {
  return { ...config, backend, backendChosen: isChosen || undefined };
}

/** An older app saved "hosted" at each sign-in: that alone is no choice of the person. */
export function savedPreference({ backend, backendChosen }: AppConfig): Backend | undefined {
  return backend === "hosted" && !backendChosen ? undefined : backend;
}

export function withLocalWorkspaceChoice(config: AppConfig, orgId: string | null): AppConfig {
  return { ...config, localWorkspace: orgId ?? undefined };
}

export function withHostedWorkspaceChoice(
  config: AppConfig,
  choice: HostedWorkspaceChoice | null,
): AppConfig {
  const hostedWorkspace = choice ? { orgId: choice.orgId, userId: choice.userId } : undefined;
  return { ...config, hostedWorkspace };
}

export function withSidebarWidth(config: AppConfig, key: string, width: number): AppConfig {
  const sidebarWidths = { ...config.sidebarWidths, [key]: clampSidebarWidth(width) };
  return { ...config, sidebarWidths };
}

export function withTabs(config: AppConfig, key: string, tabs: unknown): AppConfig {
  return isStorableTabs(tabs) ? { ...config, tabs: { ...config.tabs, [key]: tabs } } : config;
}

export function withoutTabs(config: AppConfig, key: string): AppConfig {
  if (config.tabs?.[key] === undefined) return config;
  const { [key]: _, ...tabs } = config.tabs;
  return { ...config, tabs };
}

/** The same repository with and without a slash at its end is one. */
export function addRepo(config: AppConfig, path: string): AppConfig {
  const repo = withoutSlash(path);
  const isListed = config.repos.some((each) => withoutSlash(each) === repo);
  return isListed ? config : { ...config, repos: [...config.repos, repo] };
}

export function removeRepo(config: AppConfig, path: string): AppConfig {
  const repo = withoutSlash(path);
  const repos = config.repos.filter((each) => withoutSlash(each) !== repo);
  return repos.length === config.repos.length ? config : { ...config, repos };
}

function withoutSlash(path: string): string {
  return path.replace(/\/+$/, "") || "/";
}
