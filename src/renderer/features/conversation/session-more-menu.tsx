import { IconButton } from "@quillmere/ui/controls/icon-button.tsx";
import { ActionMenu } from "@quillmere/ui/menus/action-menu.tsx";
import { copyText } from "@quillmere/ui/menus/copy-text.ts";
import type { MenuEntry } from "@quillmere/ui/menus/entries.ts";
import { Ellipsis } from "lucide-react";
import { useState } from "react";
import { isSessionMuted, setSessionMuted } from "../../notifications/muted-sessions.ts";

export interface SessionMoreMenuProps {
  sessionId: string;
  /** Of the worktree that the agent works in. */
  branch?: string;
  onJoin?: () => void;
}

export function SessionMoreMenu({ sessionId, branch, onJoin }: SessionMoreMenuProps) {
  const [isMuted, setMuted] = useState(() => isSessionMuted(sessionId));
  const entries: MenuEntry[] = [
    ...(onJoin ? [{ label: "Join live session", onSelect: onJoin }] : []),
    {
      label: isMuted ? "Turn notifications back on" : "Mute notifications",
      checked: isMuted,
      onSelect: () => setMuted(setSessionMuted(sessionId, !isMuted)),
    },
    ...(branch
      ? [{ label: `Copy branch name (${branch})`, onSelect: () => void copyText(branch) }]
      : []),
  ];
  return (
    <ActionMenu
      align="end"
      entries={entries}
      trigger={
        <IconButton label="More actions">
          <Ellipsis size={15} />
        </IconButton>
      }
    />
  );
}
