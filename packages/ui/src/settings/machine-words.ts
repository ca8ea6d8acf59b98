import type {
  MachineConflict,
  MachineStatus,
  RuntimeApproval,
} from "@quillmere/schema/bridge/machine.ts";
import { permissionModeChoices } from "@quillmere/schema/permission-modes.ts";
import { isOutdated } from "../errors/failure.ts";

/** Another runtime has this computer, so that ours cannot take its runs. */
const isTaken = ({ blockedBy, state }: MachineStatus): boolean =>
  blockedBy !== undefined && state !== "accepting" && state !== "paused";

/** The words beside the computer's name. */
export function machineStateLabel(status: MachineStatus): string {
  if (isTaken(status)) return "Taken by another runtime";
  switch (status.state) {
    case "accepting":
      return status.started > 0
        ? `Accepting runs, ${status.started} started here`
        : "Accepting runs";
    case "paused":
      return "Paused";
    case "starting":
      return "Starting";
    case "stopped":
      return "Stopped";
    case "not-set-up":
      return "Not set up";
  }
}

/** What that means for runs. */
export function machineDetail(status: MachineStatus): string {
  const { conflict, blockedBy, lastError, hurdle, state } = status;
  if (conflict) {
    return `${conflictLine(conflict)} Runs sent to you cannot start here until it is set up for you.`;
  }
  if (isTaken(status)) {
    return `Another Quillmere runtime is already taking runs on this machine (process ${blockedBy?.pid}), from a second Quillmere app or a terminal. Runs sent here start in that one. To have this app take runs, quit that one, then reopen Quillmere.`;
  }
  switch (state) {
    case "accepting":
      if (hurdle) return hurdle;
      if (!lastError) return "Runs you send to this machine start here, in their own git worktree.";
      return isOutdated(lastError)
        ? lastError
        : "Takes runs you send here, but cannot reach Quillmere just now. It keeps trying.";
    case "paused":
      return "Takes no new runs. Runs already going keep going.";
    case "starting":
      return "Quillmere is starting this machine's runtime.";
    case "stopped":
      return "This machine's runtime stopped, so runs you send here wait. Start it again.";
    case "not-set-up":
      return "Set it up and your agents and repositories on this computer show up in New session.";
  }
}

export const conflictLine = ({ registeredTo, signedInAs }: MachineConflict): string =>
  `This Mac is set up for ${registeredTo ?? "another account"}. You're signed in as ${signedInAs ?? "someone else"}.`;

/** What one click can mend; undefined when nothing can. */
export function machineSetUpLabel({ blockedBy, conflict, state }: MachineStatus) {
  if (blockedBy || conflict) return undefined;
  if (state === "not-set-up") return "Set up this machine";
  return state === "stopped" ? "Start again" : undefined;
}

/** A mode that skips the agent's own checks is none that anybody sets for all runs. */
export const defaultModeChoices = ({ harness, mode }: RuntimeApproval) =>
  permissionModeChoices(harness).filter((choice) => !choice.skip || choice.mode === mode);
