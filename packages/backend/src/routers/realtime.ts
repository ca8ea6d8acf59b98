import { needOpenSession } from "../read-models/session-access.ts";
import { notFound } from "../refusal.ts";
import type { Router } from "./router.ts";

export const realtimeRouter: Router = {
  main: {
    "realtime.ticket": (context, { channel }) => {
      const [kind, id = ""] = channel.split(":");
      if (kind !== "session") throw notFound();
      needOpenSession(context, id);
      return { ticket: context.ticketFor(channel) };
    },
  },
};
