import type {
  Backend,
  HostedWorkspaceOption,
  LocalTeamOption,
  MachineFacts,
} from "../../shared/shell-state.ts";

/** What this computer's files and settings say, read anew for each state of the shell. */
export interface ShellFacts {
  /** `QUILLMERE_BACKEND` as it is. */
  forced: string | undefined;
  /** Local is set up here. */
  localAvailable: boolean;
  /** The command-line tool works on Local here, whatever the app is pinned to. */
  localActive?: boolean;
  deviceName: string | null;
  hostedUrl: string | null;
  legacyBoundUrl: string | null;
  machine?: MachineFacts;
  /** The name of the sign-in's own workspace. */
  teamName: string | null;
  localTeam: LocalTeamOption | null;
  localTeams: LocalTeamOption[];
  /** The Local team selected for the window. */
  localWorkspace: LocalTeamOption | null;
  localPerTeam: boolean;
  localRepositoryCounts: Record<string, number>;
  hostedWorkspaces: HostedWorkspaceOption[];
}

/** The backend that a window shows: pinned, else the person's choice, else what is set up here. */
export function chooseBackend(
  facts: Pick<ShellFacts, "forced" | "localAvailable" | "localActive" | "hostedUrl">,
  preferred: Backend | undefined,
): Backend {
  const pinned = facts.forced?.trim();
  if (pinned === "local" || pinned === "hosted") return pinned;
  if (preferred === "local" && facts.localAvailable) return "local";
  if (preferred === "hosted" && facts.hostedUrl !== null) return "hosted";
  return (facts.localActive ?? facts.localAvailable) ? "local" : "hosted";
}
