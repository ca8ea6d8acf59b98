import type { Backend, ShellState } from "../../shared/shell-state.ts";
import { hostOf } from "../screens/gate-model.ts";
import { cloudChoice, isLocalMissing, localChoice, type ViewChoice } from "./view-choice.ts";
import { captureName, pinnedNote, VIEW_NOTE } from "./view-words.ts";

interface ViewSegment {
  name: string;
  env?: string;
  tooltip: string;
  disabled: boolean;
}

/** The title bar's switch between the two views. */
export interface ViewToggle {
  tooltip: string;
  shown: Backend;
  /** The colour of the dot in the segment that shows: whether what it shows can be reached. */
  dot: "done" | "wait" | "off";
  segments: Record<Backend, ViewSegment>;
}

export function viewToggle(state: ShellState): ViewToggle {
  const { backend, pinned, available } = state;
  const status = `${backendLabel(state).replace(/\.$/, "")}. ${VIEW_NOTE}`;
  const local = localChoice(state);
  const cloud = cloudChoice(state);
  // The chosen segment lies over the group and hides its tooltip: it says itself how things stand.
  const tooltipOf = ({ selected, pinnedAway, tooltip }: ViewChoice) =>
    selected && !pinnedAway ? status : tooltip;
  return {
    tooltip: pinned ? pinnedNote(pinned) : status,
    shown: backend,
    dot: dotOf(state),
    segments: {
      local: { name: local.name, tooltip: tooltipOf(local), disabled: local.pinnedAway },
      hosted: {
        name: cloud.name,
        env: cloud.env,
        tooltip: tooltipOf(cloud),
        disabled: cloud.pinnedAway || !(available.hosted || cloud.selected),
      },
    },
  };
}

/** What picking a segment leads to; nothing for the view on show, and for an app held to one view. */
export function pickView(state: ShellState, side: Backend): "switch" | "set-up" | undefined {
  if (state.backend === side || state.pinned) return undefined;
  return side === "local" && isLocalMissing(state) ? "set-up" : "switch";
}

function dotOf(state: ShellState): ViewToggle["dot"] {
  if (isDaemonDown(state)) return "wait";
  if (state.ready) return "done";
  return state.auth.status === "signing-in" ? "wait" : "off";
}

const isDaemonDown = ({ backend, ready, localDaemon }: ShellState): boolean =>
  backend === "local" && ready && localDaemon === "down";

/** What the window shows now, as a sentence. */
export function backendLabel(state: ShellState): string {
  const { backend, ready, auth, apiUrl } = state;
  if (backend === "local") {
    if (!ready) return "Quillmere Local is not set up on this device.";
    return isDaemonDown(state)
      ? "Quillmere Local is not answering on this device. Starting it again."
      : "Showing Local: what is saved on this device.";
  }
  if (!apiUrl) return "No Quillmere API is configured.";
  const host = hostOf(apiUrl);
  if (auth.status === "signing-in") return `Signing in to ${host}`;
  return ready ? `Connected to ${host}` : `Signed out of ${host}`;
}

export interface CaptureLine {
  text: string;
  tooltip: string;
}

/** Where this computer's new sessions go, which the view never changes. */
export function captureLine(state: ShellState): CaptureLine | undefined {
  const name = captureName(state);
  if (!name) return undefined;
  const place = state.machine?.line || name;
  return {
    text: `Capture: ${name}`,
    tooltip: `New sessions on this device save to ${place}. Switching the view does not change this.`,
  };
}
