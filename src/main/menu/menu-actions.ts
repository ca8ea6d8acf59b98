import type { Route } from "@quillmere/schema/places.ts";
import type { MenuCommand } from "../../shared/channels.ts";
import type { Backend } from "../../shared/shell-state.ts";

/** What the application menu can do beside the standard actions of every app. */
export interface MenuActions {
  openRoute: (route: Route) => void;
  /** Runs an action of the key map in the window in front. */
  command: (command: MenuCommand) => void;
  newWindow: () => void;
  openInBrowser: () => void;
  checkForUpdates: () => void;
  switchBackend: (backend: Backend) => void;
  switchLocalWorkspace: (orgId: string | null) => void;
  switchHostedWorkspace: (orgId: string | null) => void;
  openTeamGuide: () => void;
  signIn: () => void;
  signOut: () => void;
  setAccepting: (accepting: boolean) => void;
  openDocs: () => void;
  reportProblem: () => void;
  showPrefs: () => void;
  installCommand: () => void;
}
