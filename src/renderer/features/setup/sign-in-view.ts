import type { SignInView } from "@quillmere/ui/setup/inputs.ts";
import type { ShellState, ShellUser } from "../../../shared/shell-state.ts";

/** The sign-in as first run shows it. It stands in the shell state, so it outlives a new screen. */
export function signInView(state: ShellState): SignInView {
  const { auth, backend, workspace, hostedAccount } = state;
  const view = { workspace: workspace.name ?? undefined, account: nameOf(hostedAccount) };
  switch (auth.status) {
    case "signing-in":
      return { ...view, status: "waiting" };
    case "confirm-account":
      return {
        ...view,
        status: "confirm",
        current: nameOf(auth.current),
        next: nameOf(auth.next),
      };
    case "signed-in":
      return { ...view, status: "signed-in", account: nameOf(auth.user) };
    case "signed-out":
      return { ...view, status: "idle", refusal: auth.reason };
    case "not-required":
      return { ...view, status: backend === "hosted" ? "signed-in" : "idle" };
  }
}

const nameOf = (user: ShellUser | null): string | undefined =>
  user?.email || user?.name || undefined;
