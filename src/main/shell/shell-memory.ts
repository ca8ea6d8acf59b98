import type { AppConfig } from "../../shared/app-config.ts";
import {
  savedPreference,
  withHostedWorkspaceChoice,
  withLocalWorkspaceChoice,
  withoutTabs,
  withPreferred,
  withSidebarWidth,
  withTabs,
} from "./config-changes.ts";
import type { ConfigFile } from "./config-file.ts";
import type { ShellChoices } from "./current-shell.ts";
import type { ShellMemory } from "./shell-deps.ts";

/** Keeps each choice of the shell controller in the app's settings, at once. */
export function shellMemory(file: ConfigFile): ShellMemory {
  const change = (next: (config: AppConfig) => AppConfig) => file.write(next(file.current));
  return {
    persistPreferred: (backend, isChosen) =>
      change((config) => withPreferred(config, backend, isChosen)),
    persistLocalWorkspace: (orgId) => change((config) => withLocalWorkspaceChoice(config, orgId)),
    persistHostedWorkspace: (choice) =>
      change((config) => withHostedWorkspaceChoice(config, choice)),
    sidebarWidth: (key) => file.current.sidebarWidths?.[key],
    persistSidebarWidth: (key, width) => change((config) => withSidebarWidth(config, key, width)),
    tabs: (key) => file.current.tabs?.[key],
    persistTabs: (key, tabs) => change((config) => withTabs(config, key, tabs)),
    clearTabs: (key) => change((config) => withoutTabs(config, key)),
  };
}

/** What the person had chosen when the app last ran. */
export function savedChoices(config: AppConfig): ShellChoices {
  const { localWorkspace = null, hostedWorkspace = null } = config;
  return { preferred: savedPreference(config), localWorkspace, hostedWorkspace };
}
