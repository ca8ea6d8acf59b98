import { waitsOnAsk } from "@quillmere/ui/sessions/status-words.ts";
import { useEffect } from "react";
import { routeForHref } from "../../../shared/routes.ts";
import { notificationPolicy } from "../../notifications/window-policy.ts";
import { useSessions, useSharedSessionsController } from "../../sessions/sessions.ts";
import { useBridge, useNavigate, useRoute } from "../../shell/shell-context.ts";

/** Keeps the sessions fresh whatever is on show, and the system's badge and notifications with them. */
export function SessionsWatcher() {
  const controller = useSharedSessionsController();
  const policy = notificationPolicy(useBridge());
  const route = useRoute();
  const { open } = useNavigate();
  const { sessions } = useSessions();

  const shownId = route.kind === "session" ? route.id : null;
  useEffect(() => controller.setSelected(shownId), [controller, shownId]);

  const asking = sessions.filter((session) => session.mine && waitsOnAsk(session)).length;
  useEffect(() => policy.setNeedsYou(asking), [policy, asking]);

  useEffect(() => {
    policy.setOpener((href) => open(routeForHref(href)));
    return () => policy.setOpener(undefined);
  }, [policy, open]);
  useEffect(() => () => policy.dispose(), [policy]);
  return null;
}
