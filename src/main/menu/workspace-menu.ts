import type { MenuItem } from "@quillmere/desktop-host/host.ts";
import { type Backend, localTeamShown, type ShellState } from "../../shared/shell-state.ts";
import type { MenuActions } from "./menu-actions.ts";
import { SEPARATOR } from "./menu-items.ts";
import { hostedRows, localRows, type WorkspaceRow } from "./workspace-rows.ts";

/** Which workspace the windows show, and who is signed in. `accepting`: this computer takes runs. */
export function workspaceMenu(
  state: ShellState,
  accepting: boolean | undefined,
  actions: MenuActions,
): MenuItem {
  const { backend, workspace, auth } = state;
  const shownName = workspace.name ?? (backend === "local" ? "Local" : "Hosted workspace");
  const signOut = { label: "Sign Out", click: actions.signOut };
  const signIn = { label: "Sign In...", click: actions.signIn };
  const guide = { label: "Team Setup Guide", click: actions.openTeamGuide };
  return {
    label: "Workspace",
    items: [
      { kind: "checkbox", label: shownName, checked: true, enabled: false },
      SEPARATOR,
      ...backendItems(state, "local", localRows(state), actions),
      ...backendItems(state, "hosted", hostedRows(state), actions),
      SEPARATOR,
      ...(backend === "hosted" ? [auth.status === "signed-in" ? signOut : signIn] : []),
      ...(localTeamShown(state) ? [guide] : []),
      ...(accepting === undefined ? [] : acceptingItems(accepting, actions)),
    ],
  };
}

function backendItems(
  { backend, available, pinned }: ShellState,
  kind: Backend,
  rows: WorkspaceRow[],
  { switchBackend, switchLocalWorkspace, switchHostedWorkspace }: MenuActions,
): MenuItem[] {
  const enabled = available[kind] && (pinned === null || pinned === kind);
  const [use, place, open] =
    kind === "local"
      ? ["Use Local", "Local", switchLocalWorkspace]
      : ["Use Hosted", "Cloud", switchHostedWorkspace];
  if (rows.length === 0) {
    const checked = backend === kind;
    return [{ kind: "radio", label: use, checked, enabled, click: () => switchBackend(kind) }];
  }
  return rows.map(({ orgId, name, checked }) => ({
    kind: "radio",
    label: `${name} (${place})`,
    checked,
    enabled,
    click: () => open(orgId),
  }));
}

function acceptingItems(accepting: boolean, { setAccepting }: MenuActions): MenuItem[] {
  return [
    SEPARATOR,
    {
      kind: "checkbox",
      label: "This Mac: Accepting Runs",
      checked: accepting,
      click: () => setAccepting(!accepting),
    },
    { label: "Pause Runs on This Mac", enabled: accepting, click: () => setAccepting(false) },
  ];
}
