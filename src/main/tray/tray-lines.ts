import type { ShellState } from "../../shared/shell-state.ts";
import type { WatcherState } from "../watchers/watcher-manager.ts";

/** How the tray reads the sign-in. */
export interface TrayAuth {
  status: "verified" | "unknown" | "signed-out";
  line: string;
}

export const AUTH_UNKNOWN: TrayAuth = { status: "unknown", line: "Auth state unknown" };

export function trayAuthFromShell({
  backend,
  ready,
  auth,
  apiUrl,
}: Pick<ShellState, "backend" | "ready" | "auth" | "apiUrl">): TrayAuth {
  if (backend === "local") {
    return ready
      ? { status: "verified", line: "Local: on this device" }
      : { status: "unknown", line: "Local is not set up on this device" };
  }
  switch (auth.status) {
    case "signed-in": {
      const { name, email, id } = auth.user;
      return { status: "verified", line: `Signed in as ${name || email || id}` };
    }
    case "signing-in":
      return { status: "unknown", line: "Signing in" };
    case "confirm-account":
      return { status: "unknown", line: "Confirm which account to use" };
    default: {
      const line = apiUrl === null ? "No Quillmere API configured" : "Not signed in";
      return { status: "signed-out", line };
    }
  }
}

/** What the capture of the watched repositories does. */
export function trayLabel(
  auth: TrayAuth["status"],
  { isPaused, watchers }: { isPaused: boolean; watchers: WatcherState[] },
): string {
  if (auth === "signed-out") return "Signed out";
  if (isPaused) return "Paused";
  const count = watchers.length;
  if (count === 0) return "No repos configured";
  const failed = watchers.filter((state) => state === "failed").length;
  if (failed > 0) return `Watching ${count - failed} of ${count} repos (${failed} failed)`;
  return count === 1 ? "Watching 1 repo" : `Watching ${count} repos`;
}
