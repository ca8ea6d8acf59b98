import { isOpenToAll, isOwnSession } from "../read-models/session-access.ts";
import { machineReport } from "../sessions/heartbeat.ts";
import { handedMessages, takeMessages } from "../sessions/waiting-messages.ts";
import type { Router } from "./router.ts";

export const captureRouter: Router = {
  main: {
    "capture.activity": (context, post) =>
      isOwnSession(context, post.sessionId) ? context.activity.post(post) : { resend: false },
    "capture.isOpenToAll": ({ sql }, { sessionId }) => isOpenToAll(sql, sessionId),
  },
  writer: {
    "capture.heartbeat": machineReport,
    "capture.moves": (context, { sessions }) => {
      for (const { sessionId, to, at, host } of sessions) {
        if (!isOwnSession(context, sessionId)) continue;
        const key = `${sessionId}:${at}:capture-moved`;
        context.append("quillmere.session.capture_moved", { sessionId, to, host }, { at, key });
      }
      return null;
    },
    "capture.handed": handedMessages,
    "capture.takeMessages": takeMessages,
  },
  after: {
    "capture.heartbeat": (context, { gone }) => {
      for (const sessionId of gone) {
        if (isOwnSession(context, sessionId)) context.activity.clear(sessionId);
      }
    },
  },
};
