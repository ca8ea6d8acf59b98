import { copyPlaces, type RunPlace } from "@quillmere/capture/run-place.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { launchedSession } from "@quillmere/daemon/launched-sessions.ts";
import type { RunEndReason } from "@quillmere/schema/events/runs.ts";
import { machineAt } from "../runtime/run-place.ts";
import type { RunOrder } from "./run-order.ts";

/**
 * The other workspaces that the repository saves to. There the session reads as one of an agent that
 * nobody can steer: capture tells what was said and done, the run tells of its life.
 */
export function copiesOf({ request, checkout }: RunOrder, env: Environment): RunPlace[] {
  const launched = launchedSession(request.sessionId, env);
  if (!launched) return [];
  // What this process is pinned to says nothing about where the repository's work is saved.
  return copyPlaces(launched, checkout, { ...env, QUILLMERE_BACKEND: undefined });
}

/** People may restrict a session while it runs: from then on its copies hear only of its end. */
export function isOpenToAll({ place, request }: RunOrder, env: Environment): Promise<boolean> {
  const { sessionId } = request;
  return machineAt(place, env).query("capture.isOpenToAll", { sessionId });
}

/** Why such a session ended, when its run did. */
export function copyEnding(reason: RunEndReason): string {
  if (reason === "session_ended") return "exit";
  return reason === "abandoned" ? "process_gone" : reason;
}
