import type { Backend, ShellState } from "../../shared/shell-state.ts";
import { hostOf } from "../screens/gate-model.ts";

/** A window shows one of two views. Where new sessions are saved is another matter. */
export const VIEW_NAMES = { local: "Local", hosted: "Cloud" } as const satisfies Record<
  Backend,
  string
>;

export const VIEW_NOTE = "Changes what you see, not where sessions go.";

/** Why the other view cannot be chosen, when the app was started for one only. */
export function pinnedNote(pinned: Backend): string {
  const place = pinned === "local" ? "Local" : "the cloud";
  return `This app was started with QUILLMERE_BACKEND=${pinned}, so it stays on ${place}.`;
}

/** Where this computer saves new sessions, in the words of the views. */
export function captureName({ machine }: ShellState): string | undefined {
  return machine?.capture ? VIEW_NAMES[machine.capture] : undefined;
}

export function viewFootnote(state: ShellState): string {
  const capture = captureName(state);
  return capture
    ? `Changes what you see. New sessions on this device save to ${capture}.`
    : VIEW_NOTE;
}

/** The hosted environment, unless it is the one that everybody uses. */
export function envOf({ apiUrl }: ShellState): "Staging" | "Dev" | undefined {
  return apiUrl ? environmentOf(hostOf(apiUrl)) : undefined;
}

function environmentOf(host: string): "Staging" | "Dev" | undefined {
  const name = host.toLowerCase().replace(/:\d+$/, "");
  if (/(^|[.-])staging([.-]|$)/.test(name)) return "Staging";
  const isLoopback = /^(localhost|127\.0\.0\.1|\[::1\]|.*\.localhost)$/.test(name);
  return isLoopback ? "Dev" : undefined;
}
