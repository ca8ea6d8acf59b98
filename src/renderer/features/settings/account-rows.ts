import { canSwitchTo, type ShellState } from "../../../shared/shell-state.ts";
import { canReachHosted } from "../../lib/account.ts";
import { type GateAsk, gateView, hostOf, whoLine, wordsText } from "../../screens/gate-model.ts";
import { workspaceTitle } from "../../workspace/workspace-menu-model.ts";

export type AccountAct = GateAsk | "sign-out";

interface AccountButton {
  act: AccountAct;
  label: string;
  isMain?: boolean;
  disabled?: boolean;
}

export interface AccountRow {
  title: string;
  detail: string;
  buttons: readonly AccountButton[];
}

const SIGN_OUT: AccountButton = { act: "sign-out", label: "Sign out" };

/** Where Quillmere keeps its data, who is signed in, and what can be done about both. */
export function accountRows(state: ShellState): AccountRow[] {
  const { backend, workspace, auth } = state;
  const account = backend === "local" ? teamRow(state) : signInRow(state);
  const name = backend === "local" ? workspaceTitle(state) : workspace.name;
  return [
    whereRow(state),
    ...(name ? [{ title: "Workspace", detail: name, buttons: [] }] : []),
    auth.status === "confirm-account" ? whichAccountRow(state) : account,
  ];
}

/** The browser signed somebody else in: the same question as in the main panel. */
function whichAccountRow(state: ShellState): AccountRow {
  const { title, line, buttons } = gateView(state);
  return {
    title,
    detail: wordsText(line),
    buttons: buttons.map(({ ask, label, isMain }) => ({ act: ask, label, isMain })),
  };
}

function whereRow(state: ShellState): AccountRow {
  const isLocal = state.backend === "local";
  const host = state.apiUrl ? hostOf(state.apiUrl) : "not configured";
  const other: AccountButton = isLocal
    ? { act: "show-hosted", label: "Use hosted" }
    : { act: "show-local", label: "Use Local" };
  return {
    title: "Where Quillmere lives",
    detail: isLocal ? "Local, on this computer" : `Hosted, ${host}`,
    buttons: canSwitchTo(isLocal ? "hosted" : "local", state) ? [other] : [],
  };
}

function signInRow({ auth }: ShellState): AccountRow {
  if (auth.status === "signed-in") {
    return {
      title: `Signed in as ${whoLine(auth.user)}`,
      detail: "The quillmere command on this computer uses the same sign-in.",
      buttons: [{ act: "sign-in", label: "Not you? Switch account" }, SIGN_OUT],
    };
  }
  return {
    title: "Not signed in",
    detail: "Sign in with your browser to reach your team's workspace.",
    buttons: [{ ...signInButton(auth), isMain: true }],
  };
}

const signInButton = ({ status }: ShellState["auth"]): AccountButton => ({
  act: "sign-in",
  label: status === "signing-in" ? "Waiting for the browser" : "Sign in",
  disabled: status === "signing-in",
});

/** On Local the hosted workspace is a step away, unless the environment keeps the app here. */
function teamRow(state: ShellState): AccountRow {
  const { hostedAccount, pinned, auth } = state;
  const detail = "Workspace settings and usage belong to a hosted workspace.";
  const title = hostedAccount ? `Signed in as ${whoLine(hostedAccount)}` : "Team workspace";
  if (pinned === "local") return { title, detail, buttons: [] };
  const open: AccountButton = { act: "show-hosted", label: "Open hosted workspace" };
  if (hostedAccount) return { title, detail, buttons: [open, SIGN_OUT] };
  return { title, detail, buttons: canReachHosted(state) ? [signInButton(auth)] : [] };
}
