import { pinnedBackend } from "@quillmere/api-client/local-device.ts";
import type { Backend, ShellState } from "../../shared/shell-state.ts";

/** What this computer's files and settings say, read anew for each state of the shell. */
export interface ShellFacts
  extends Pick<
    ShellState,
    | "deviceName"
    | "localTeam"
    | "localTeams"
    | "localPerTeam"
    | "localRepositoryCounts"
    | "hostedWorkspaces"
    | "machine"
  > {
  /** `QUILLMERE_BACKEND` as it is. */
  forced: string | undefined;
  /** Local is set up here. */
  localAvailable: boolean;
  /** The command-line tool works on Local here, whatever the app is pinned to. */
  localActive?: boolean;
  hostedUrl: string | null;
  legacyBoundUrl: string | null;
  /** The name of the sign-in's own workspace. */
  teamName: string | null;
  /** The Local team selected for the window. */
  localWorkspace: ShellState["localWorkspace"];
}

/** The backend that a window shows: pinned, else the person's choice, else what is set up here. */
export function chooseBackend(
  facts: Pick<ShellFacts, "forced" | "localAvailable" | "localActive" | "hostedUrl">,
  preferred: Backend | undefined,
): Backend {
  const pinned = pinnedBackend(facts.forced);
  if (pinned) return pinned;
  if (preferred === "local" && facts.localAvailable) return "local";
  if (preferred === "hosted" && facts.hostedUrl !== null) return "hosted";
  return (facts.localActive ?? facts.localAvailable) ? "local" : "hosted";
}
