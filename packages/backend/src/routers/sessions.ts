import { listSessions } from "../read-models/session-list.ts";
import { postMessage } from "../sessions/post-message.ts";
import { sessionDetail } from "../sessions/session-detail.ts";
import type { Router } from "./router.ts";

export const sessionsRouter: Router = {
  main: {
    "sessions.list": listSessions,
    "sessions.detail": (context, { sessionId }) => sessionDetail(context, sessionId),
  },
  writer: {
    "sessions.postMessage": postMessage,
  },
};
