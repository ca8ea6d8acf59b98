import { needDoc } from "../read-models/docs.ts";
import { needOpenSession } from "../read-models/session-access.ts";
import type { Router } from "./router.ts";

export const realtimeRouter: Router = {
  main: {
    "realtime.ticket": (context, { channel }) => {
      const [kind, id = ""] = channel.split(":");
      if (kind === "doc") needDoc(context.sql, id);
      if (kind === "session") needOpenSession(context, id);
      return { ticket: context.ticketFor(channel) };
    },
  },
};
