import { namesIn } from "../read-models/names.ts";
import { needOpenSession } from "../read-models/session-access.ts";
import { pageAround, pageBefore, pageSince, standing, tailAfter } from "../read-models/thread.ts";
import { interruptTurn } from "../sessions/interrupt.ts";
import { postMessage } from "../sessions/post-message.ts";
import { sessionHead } from "../sessions/session-head.ts";
import type { Router } from "./router.ts";

export const terminalRouter: Router = {
  main: {
    "terminal.me": ({ caller }) => ({ id: caller.principalId, name: caller.name }),
    "terminal.names": (context, { ids }) => {
      const asked = new Set(ids);
      return Object.fromEntries([...namesIn(context)].filter(([id]) => asked.has(id)));
    },
    "terminal.resolveSession": (context, { idOrPrefix }) => sessionHead(context, idOrPrefix),
    "terminal.tail": (context, { sessionId, since }) => {
      needOpenSession(context, sessionId);
      return tailAfter(context, sessionId, since ?? null);
    },
    "terminal.page": (context, { sessionId, since, before, around }) => {
      needOpenSession(context, sessionId);
      if (around) return pageAround(context, sessionId, around);
      return since
        ? pageSince(context, sessionId, since)
        : pageBefore(context, sessionId, before ?? null);
    },
    "terminal.state": (context, { sessionId }) => {
      needOpenSession(context, sessionId);
      return standing(context, sessionId);
    },
  },
  writer: {
    "terminal.postMessage": postMessage,
    "terminal.interrupt": interruptTurn,
  },
};
