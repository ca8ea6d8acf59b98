import { useEffect } from "react";
import { useSharedSessionsController } from "../../lib/sessions.ts";
import { useRoute } from "../../shell/shell-context.ts";

/** Keeps the sessions fresh whatever is on show, and tells them which one that is. */
export function SessionsWatcher() {
  const sessions = useSharedSessionsController();
  const route = useRoute();
  const shownId = route.kind === "session" ? route.id : null;
  useEffect(() => sessions.setSelected(shownId), [sessions, shownId]);
  return null;
}
