import type { Backend } from "./shell-state.ts";

/** The app's own settings, one file in its profile folder. */
export interface AppConfig {
  v: 1;
  webUrl?: string;
  /** The folders that the app watches whatever is enabled. */
  repos: string[];
  backend?: Backend;
  /** The person picked the backend; an older app saved one by itself. */
  backendChosen?: true;
  /** The Local team that the window shows. */
  localWorkspace?: string;
  hostedWorkspace?: HostedWorkspaceChoice;
  sidebarWidths?: Record<string, number>;
  tabs?: Record<string, Record<string, unknown>>;
  window?: SavedBounds;
  /** The first launch has set up the command-line tool. */
  cliSetUp?: true;
}

/** A choice counts for the account that made it. */
export interface HostedWorkspaceChoice {
  orgId: string;
  userId: string;
}

export interface SavedBounds {
  x: number;
  y: number;
  width: number;
  height: number;
  maximized?: true;
}
