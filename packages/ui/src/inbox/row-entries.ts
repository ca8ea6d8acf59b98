import type { InboxBox, InboxChange, InboxRow } from "@quillmere/schema/inbox.ts";
import { copyText } from "../menus/copy-text.ts";
import type { MenuEntry } from "../menus/entries.ts";
import { forwardTargetOf, linkOf } from "./inbox-model.ts";
import type { InboxHost } from "./inbox-writes.ts";

export interface RowActions {
  box: InboxBox;
  host: InboxHost;
  onChange: (change: InboxChange) => void;
  onForward: () => void;
}

/** All that can be done with a row, for its menus. */
export function entriesFor(row: InboxRow, actions: RowActions): MenuEntry[] {
  const { box, host, onChange, onForward } = actions;
  const { read, flagged, archived } = row.state;
  const href = linkOf(row);
  const link = href && host.linkFor(href);
  const copy = link ? [{ label: "Copy link", onSelect: () => void copyText(link) }] : [];
  const open = href
    ? [
        { label: "Open", onSelect: () => host.open(href) },
        { label: "Open in new tab", onSelect: () => host.openInBackground(href) },
      ]
    : [];
  if (box === "deleted") {
    return [...open, { label: "Restore", onSelect: () => onChange({ deleted: false }) }, ...copy];
  }
  return [
    ...open,
    {
      label: read ? "Mark as unread" : "Mark as read",
      keys: "U",
      onSelect: () => onChange({ read: !read }),
    },
    {
      label: flagged ? "Remove flag" : "Flag",
      keys: "S",
      onSelect: () => onChange({ flagged: !flagged }),
    },
    {
      label: archived ? "Move to inbox" : "Archive",
      keys: "E",
      onSelect: () => onChange({ archived: !archived }),
    },
    ...(forwardTargetOf(row) ? [{ label: "Forward", keys: "F", onSelect: onForward }] : []),
    ...copy,
    "separator",
    { label: "Delete", keys: "#", danger: true, onSelect: () => onChange({ deleted: true }) },
  ];
}
