import type { SessionRecord } from "@quillmere/schema/procedures/session-records.ts";
import { hearsMidTurn } from "@quillmere/session-runtime/hears-mid-turn.ts";
import { type FoldedSession, isNative } from "./folded-session.ts";

export interface Reach extends Pick<SessionRecord, "reach" | "waitsFor"> {
  /** After the agent's current step, or when its turn ends. */
  deliversAt?: "step" | "turn";
}

/** Whether a message reaches the session's agent, and when: never after its owner's revocation. */
export function reachOf(state: FoldedSession, live: boolean): Reach {
  if (!live) return { reach: "none" };
  if (isNative(state)) {
    return hearsMidTurn(state.created?.agent)
      ? { reach: "queue", deliversAt: "step" }
      : { reach: "boundary", waitsFor: "turn_end", deliversAt: "turn" };
  }
  const consent = state.consent?.value;
  if (consent?.length === 0) return { reach: "none" };
  if (consent?.includes("step")) {
    return { reach: "boundary", waitsFor: "next_tool_call", deliversAt: "step" };
  }
  if (hasTerminal(state)) {
    return { reach: "boundary", waitsFor: "quiet_terminal", deliversAt: "turn" };
  }
  return consent
    ? { reach: "boundary", waitsFor: "turn_end", deliversAt: "turn" }
    : { reach: "none" };
}

/** A terminal wrapper runs the agent. */
export function hasTerminal({ terminals }: FoldedSession): boolean {
  return Object.values(terminals).includes("attached");
}
