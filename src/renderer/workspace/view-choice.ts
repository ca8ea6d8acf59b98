import type { Backend, ShellState } from "../../shared/shell-state.ts";
import { accountOf } from "../lib/account.ts";
import { hostOf } from "../screens/gate-model.ts";
import { hostedTeamName } from "./hosted-workspaces.ts";
import { localTeamName, localWorkspaceName } from "./local-workspaces.ts";
import { envOf, pinnedNote, VIEW_NAMES, VIEW_NOTE } from "./view-words.ts";

/** One of the two views, as the title bar and the workspace menu offer it. */
export interface ViewChoice {
  side: Backend;
  name: string;
  /** The hosted environment, unless it is the one that everybody uses. */
  env?: string;
  detail: string;
  tooltip: string;
  selected: boolean;
  /** The app was started for the other view only. */
  pinnedAway: boolean;
}

/** Local can still be set up on this computer. */
export const isLocalMissing = ({ available, backend }: ShellState): boolean =>
  !available.local && backend !== "local";

export function localChoice(state: ShellState): ViewChoice {
  return {
    side: "local",
    name: VIEW_NAMES.local,
    detail: localDetail(state),
    tooltip: localTooltip(state),
    selected: state.backend === "local",
    pinnedAway: state.pinned === "hosted",
  };
}

function localDetail(state: ShellState): string {
  if (state.pinned === "hosted") return "Off: QUILLMERE_BACKEND keeps this app on the cloud";
  const workspace = localWorkspaceName(state);
  if (workspace) return `${workspace}, on this device`;
  return accountOf(state) ? "On this device, no Local team yet" : "On this device, no sign-in";
}

function localTooltip(state: ShellState): string {
  if (state.pinned === "hosted") return pinnedNote(state.pinned);
  if (isLocalMissing(state)) return "Set up Quillmere Local on this Mac";
  const team = localTeamName(state);
  return `Show Local: ${team ? `${team}, with ` : ""}what is saved on this device. ${VIEW_NOTE}`;
}

export function cloudChoice(state: ShellState): ViewChoice {
  return {
    side: "hosted",
    name: VIEW_NAMES.hosted,
    env: envOf(state),
    detail: cloudDetail(state),
    tooltip: cloudTooltip(state),
    selected: state.backend === "hosted",
    pinnedAway: state.pinned === "local",
  };
}

function cloudDetail(state: ShellState): string {
  if (state.pinned === "local") return "Off: QUILLMERE_BACKEND keeps this app on Local";
  const account = accountOf(state);
  if (!account) return "Sign in to your team's workspace";
  const team = cloudTeam(state);
  if (team) return `${team}, in Quillmere's cloud`;
  const who = account.email || account.name || (state.apiUrl && hostOf(state.apiUrl)) || "you";
  return `In Quillmere's cloud, as ${who}`;
}

function cloudTooltip(state: ShellState): string {
  if (state.pinned === "local") return pinnedNote(state.pinned);
  const team = cloudTeam(state) ?? "your team's workspace";
  return `Show Cloud: ${team} in Quillmere's cloud. ${VIEW_NOTE}`;
}

const cloudTeam = (state: ShellState): string | undefined =>
  state.hostedWorkspace?.name.trim() || hostedTeamName(state);

/** "Local", "Cloud", "Cloud Staging". */
export const choiceName = ({ name, env }: ViewChoice): string => (env ? `${name} ${env}` : name);
