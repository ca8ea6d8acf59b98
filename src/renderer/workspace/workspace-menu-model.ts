import type { WorkspaceMenuRow } from "@quillmere/ui/workspace/workspace-sections.tsx";
import { type Backend, localTeamShown, type ShellState } from "../../shared/shell-state.ts";
import { accountOf, canOfferSignIn, personOf } from "../lib/account.ts";
import { hostedWorkspaceChoices } from "./hosted-workspaces.ts";
import {
  hasLocalTeams,
  localMenuRows,
  localWorkspaceChoices,
  localWorkspaceName,
  perTeamMode,
} from "./local-workspaces.ts";
import { choiceName, cloudChoice, localChoice, type ViewChoice } from "./view-choice.ts";
import { viewFootnote } from "./view-words.ts";

/** The workspace that the window shows. */
export function workspaceTitle(state: ShellState): string {
  const { backend, auth, workspace, hostedWorkspace } = state;
  if (backend === "local") return localWorkspaceName(state) || workspace.name || personOf(state);
  if (auth.status !== "signed-in") return "Not signed in";
  return workspace.name || hostedWorkspace?.name || "Workspace";
}

export function switcherTooltip(state: ShellState): string {
  const title = workspaceTitle(state);
  if (state.backend === "hosted") return `${title}, showing ${choiceName(cloudChoice(state))}`;
  const isWorkspace = localWorkspaceChoices(state).length > 0;
  return `${title}, ${isWorkspace ? "on" : "showing"} Local`;
}

/** What choosing a row of the menu asks for. An org id of null means Personal, or the sign-in's own. */
export type WorkspacePick =
  | { kind: "view"; side: Backend }
  | { kind: "local"; orgId: string | null }
  | { kind: "hosted"; orgId: string | null }
  | { kind: "add-repository"; orgId: string | undefined };

interface WorkspaceRow extends Omit<WorkspaceMenuRow, "onSelect"> {
  /** Undefined where choosing it changes nothing: it shows already, or the app is held elsewhere. */
  pick?: WorkspacePick;
}

export interface WorkspaceSection {
  key: string;
  label: string;
  rows: WorkspaceRow[];
}

/** Local shows in the menu once it is set up; the title bar's switch can set it up. */
const offersLocal = ({ available, backend }: ShellState) => available.local || backend === "local";

export function workspaceSections(state: ShellState): WorkspaceSection[] {
  const cloud = cloudChoice(state);
  return [
    ...(offersLocal(state) ? [{ key: "local", label: "Local", rows: localRows(state) }] : []),
    ...(state.available.hosted
      ? [{ key: "hosted", label: choiceName(cloud), rows: cloudRows(state, cloud) }]
      : []),
  ];
}

function localRows(state: ShellState): WorkspaceRow[] {
  const view = localChoice(state);
  const rows = localMenuRows(state);
  if (rows.length === 0) return [viewRow(view, "personal")];
  return rows.map(({ key, orgId, name, icon, selected, action, ...words }) => {
    const row = { key, name, icon, selected, ...wordsOf(view, words) };
    if (action === "explain") return { ...row, pick: { kind: "add-repository", orgId } };
    if (view.pinnedAway || selected) return row;
    const team = perTeamMode(state) ? orgId : undefined;
    return { ...row, pick: { kind: "local", orgId: team ?? null } };
  });
}

function cloudRows(state: ShellState, view: ViewChoice): WorkspaceRow[] {
  const choices = hostedWorkspaceChoices(state);
  if (choices.length === 0) return [viewRow(view, "cloud")];
  return choices.map(({ id, orgId = null, name, selected, ...words }) => ({
    key: id,
    name,
    icon: "cloud",
    selected,
    ...wordsOf(view, words),
    pick: view.pinnedAway || selected ? undefined : { kind: "hosted", orgId },
  }));
}

/** The one row of a view without workspaces to choose from. */
function viewRow(view: ViewChoice, icon: WorkspaceRow["icon"]): WorkspaceRow {
  const { side, selected, pinnedAway, detail, tooltip } = view;
  const pick = pinnedAway || selected ? undefined : ({ kind: "view", side } as const);
  return { key: side, name: choiceName(view), icon, selected, detail, tooltip, pick };
}

/** While the app is held to the other view, each row says so. */
function wordsOf(view: ViewChoice, row: { detail: string; tooltip: string }) {
  const { detail, tooltip } = view.pinnedAway ? view : row;
  return { detail, tooltip };
}

/** Stands under the workspaces. */
export function menuNote(state: ShellState): string {
  return offersLocal(state) && hasLocalTeams(state)
    ? "Switching changes what this window shows. Each repository's sessions go to every workspace it belongs to."
    : viewFootnote(state);
}

export type WorkspaceAction =
  | "repositories"
  | "rename"
  | "make-team"
  | "guide"
  | "sign-in"
  | "sign-up"
  | "open-in-browser"
  | "sign-out";

/** What can be done with the workspaces here, in the menu's order. Whether one can be renamed is asked later. */
export function workspaceActions(state: ShellState): WorkspaceAction[] {
  const offers: [WorkspaceAction, boolean][] = [
    ["repositories", offersLocal(state) && hasLocalTeams(state)],
    ["rename", true],
    ["make-team", offersLocal(state)],
    ["guide", localTeamShown(state) !== null],
    ["sign-in", canOfferSignIn(state)],
    ["sign-up", canOfferSignIn(state)],
    ["open-in-browser", state.backend !== "local"],
    ["sign-out", accountOf(state) !== null],
  ];
  return offers.flatMap(([action, isOffered]) => (isOffered ? [action] : []));
}
