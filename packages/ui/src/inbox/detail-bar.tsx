import type { InboxBox, InboxChange, InboxRow } from "@quillmere/schema/inbox.ts";
import { Ellipsis, Flag, Forward, Trash2 } from "lucide-react";
import { SecondaryButton } from "../controls/button.tsx";
import { IconButton } from "../controls/icon-button.tsx";
import { RelativeTime } from "../format/time.tsx";
import { agentIdentity } from "../marks/agents.ts";
import { ActionMenu } from "../menus/action-menu.tsx";
import type { MenuEntry } from "../menus/entries.ts";
import styles from "./detail-bar.module.css";
import type { Roster } from "./inbox-model.ts";
import { RowFace } from "./row-face.tsx";
import { RowFacts } from "./row-facts.tsx";

export interface DetailBarProps {
  row: InboxRow;
  box: InboxBox;
  roster: Roster;
  /** Whoever did it, by name. */
  actor: string | undefined;
  entries: readonly MenuEntry[];
  onChange: (change: InboxChange) => void;
  /** Absent where there is nothing to forward. */
  onForward?: () => void;
}

/** Who did it, and what the person can do with the row. */
export function DetailBar(props: DetailBarProps) {
  const { row, roster, entries, actor } = props;
  return (
    <header className={styles.bar}>
      <RowFace row={row} roster={roster} hasCard />
      <div className={styles.who}>
        <b>{actor ?? nameless(row)}</b>
        <RowFacts row={row}>
          <RelativeTime iso={row.at} />
        </RowFacts>
      </div>
      <div role="toolbar" aria-label="Actions" className={styles.tools}>
        <RowActions {...props} />
        <ActionMenu
          entries={entries}
          align="end"
          trigger={
            <IconButton label="More actions">
              <Ellipsis />
            </IconButton>
          }
        />
      </div>
    </header>
  );
}

function RowActions({ row, box, onChange, onForward }: DetailBarProps) {
  const { archived, flagged } = row.state;
  if (box === "deleted") {
    return <SecondaryButton onClick={() => onChange({ deleted: false })}>Restore</SecondaryButton>;
  }
  return (
    <>
      <SecondaryButton keys="e" onClick={() => onChange({ archived: !archived })}>
        {archived ? "Move to inbox" : "Archive"}
      </SecondaryButton>
      <IconButton
        label={flagged ? "Remove flag" : "Flag"}
        shortcut="S"
        pressed={flagged}
        className={styles.wide}
        onClick={() => onChange({ flagged: !flagged })}
      >
        <Flag />
      </IconButton>
      {onForward && (
        <IconButton label="Forward" shortcut="F" className={styles.wide} onClick={onForward}>
          <Forward />
        </IconButton>
      )}
      <IconButton
        label="Delete"
        shortcut="#"
        className={styles.wide}
        onClick={() => onChange({ deleted: true })}
      >
        <Trash2 />
      </IconButton>
    </>
  );
}

function nameless({ kind, session }: InboxRow): string {
  if (kind !== "session_concluded" && kind !== "session_failed") return "Someone";
  return session?.agent ? agentIdentity(session.agent).name : "A session";
}
