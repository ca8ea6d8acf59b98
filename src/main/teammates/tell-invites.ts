import type { Notifications } from "@quillmere/desktop-host/host.ts";
import type { Route } from "@quillmere/schema/places.ts";
import type { SessionInvitesService } from "./session-invites-service.ts";

const LOOK_EVERY_MS = 5_000;

export interface TellInvitesOptions {
  invites: Pick<SessionInvitesService, "fresh" | "open">;
  notifications: Notifications;
  openRoute: (route: Route) => void;
  /** Nobody else can invite, so nothing is asked without a team. */
  hasTeam: () => boolean;
}

/** Tells the person of each new invitation into a teammate's session. A click opens the session. */
export function tellInvites(options: TellInvitesOptions): void {
  const { invites, notifications, openRoute, hasTeam } = options;
  const look = async () => {
    if (!hasTeam()) return;
    for (const invite of await invites.fresh()) {
      const { title, body } = invite;
      const click = () => void invites.open(invite).then(openRoute);
      notifications.show({ title, body, click });
    }
  };
  setInterval(() => void look(), LOOK_EVERY_MS).unref();
}
