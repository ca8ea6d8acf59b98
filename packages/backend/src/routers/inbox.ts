import { forward } from "../inbox/forward.ts";
import { markRows } from "../inbox/marks.ts";
import { unreadCount, viewInbox } from "../inbox/view.ts";
import type { Router } from "./router.ts";

export const inboxRouter: Router = {
  reader: {
    "inbox.unread": unreadCount,
    "inbox.view": viewInbox,
  },
  writer: {
    "inbox.forward": forward,
    "inbox.mark": markRows,
  },
};
