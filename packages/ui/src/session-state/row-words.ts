import type { SidebarSession } from "../sessions/sidebar-session.ts";
import { ROW_LABEL } from "./run-state.ts";

/** A row's state, or what its person should do. */
export function rowStateSentence(
  session: Pick<SidebarSession, "needsInput" | "waitingOn" | "state" | "background">,
): string {
  const { needsInput, waitingOn, state, background } = session;
  if (needsInput) {
    if (waitingOn === "question") return "Answer";
    return waitingOn === "approval" ? "Approve" : "Your turn";
  }
  return (state === "running" && background?.pill) || ROW_LABEL[state];
}
