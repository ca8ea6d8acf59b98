import type { AgentActivityStatus } from "@quillmere/schema/activity.ts";
import { useMemo } from "react";
import { type ConversationViewModel, statusDuring } from "./view.ts";

/** The view of this moment. It stays the same object while only the agent's words grow. */
export function useViewDuring(
  view: ConversationViewModel,
  doing: AgentActivityStatus | null | undefined,
): ConversationViewModel {
  const status = statusDuring(view, doing);
  return useMemo(
    () =>
      status === view.status ? view : { ...view, status, current: undefined, finalId: undefined },
    [view, status],
  );
}
