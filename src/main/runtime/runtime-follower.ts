import type { ShellState } from "../../shared/shell-state.ts";

type Shown = Pick<ShellState, "backend" | "apiUrl" | "auth">;

/** Calls `restart` when the states show another backend, API or account than before. */
export function runtimeFollower(initial: Shown, restart: () => void): (state: Shown) => void {
  let last = runtimeKey(initial);
  return (state) => {
    const key = runtimeKey(state);
    if (key === undefined || key === last) return;
    last = key;
    restart();
  };
}

/** Nothing while it is open who will be signed in. */
function runtimeKey({ backend, apiUrl, auth }: Shown): string | undefined {
  if (auth.status === "signing-in" || auth.status === "confirm-account") return undefined;
  const user = auth.status === "signed-in" ? auth.user.id : "";
  return `${backend}|${apiUrl ?? ""}|${user}`;
}
