import { type InboxBox, type InboxRow, inBox } from "@quillmere/schema/inbox.ts";
import type { DesktopApi } from "./procedures.ts";

/** The rows of one box of the Inbox. */
export async function readBox(api: DesktopApi, box: InboxBox): Promise<readonly InboxRow[]> {
  if (box !== "unread") return api.query("inbox.view", { box });
  try {
    return await api.query("inbox.view", { box });
  } catch {
    // An older backend has no such box.
    const rows = await api.query("inbox.view", { box: "inbox" });
    return rows.filter((row) => inBox("unread", row));
  }
}
