import { keptStorage } from "@quillmere/ui/live/kept-storage.ts";
import {
  SessionsController,
  type SessionsSnapshot,
} from "@quillmere/ui/sessions/sessions-controller.ts";
import { useSyncExternalStore } from "react";
import { sessionsWorkspaceKey } from "../../shared/workspace-keys.ts";
import { sharedSource } from "../lib/shared-source.ts";
import { fromSessionNotice } from "../notifications/policy-notice.ts";
import { notificationPolicy } from "../notifications/window-policy.ts";

/** The one poll of the workspace's sessions: whoever shows them follows it. */
export const useSharedSessionsController = sharedSource(
  ({ api, bridge, shell }) =>
    new SessionsController({
      api: {
        listSessions: (input) => api.query("sessions.list", input),
        me: () => api.query("principals.me"),
      },
      storage: keptStorage,
      workspace: sessionsWorkspaceKey(shell),
      notify: (notice) => notificationPolicy(bridge).push(fromSessionNotice(notice)),
    }),
);

/** The sessions as they are now, with their unread marks. */
export function useSessions(): SessionsSnapshot {
  const { subscribe, getSnapshot } = useSharedSessionsController();
  return useSyncExternalStore(subscribe, getSnapshot);
}
