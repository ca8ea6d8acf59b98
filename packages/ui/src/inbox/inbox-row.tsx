import { countsAsNew, type InboxRow } from "@quillmere/schema/inbox.ts";
import { stripMarkdown } from "@quillmere/schema/plain-text.ts";
import { plural } from "@quillmere/schema/words.ts";
import { Flag } from "lucide-react";
import { memo } from "react";
import { PlainButton } from "../controls/plain-button.tsx";
import { truncate } from "../format/text.ts";
import { RelativeTime } from "../format/time.tsx";
import { headline, isActivity, nameIn, type Roster } from "./inbox-model.ts";
import styles from "./inbox-row.module.css";
import { RowFace } from "./row-face.tsx";
import { RowFacts } from "./row-facts.tsx";

const TEXT_LENGTH = 160;

export interface InboxRowItemProps {
  row: InboxRow;
  roster: Roster;
  isCurrent: boolean;
  /** Deleted rows are never new. */
  isDeleted: boolean;
  onSelect: (key: string) => void;
  /** A right click: the list's menu is about this row. */
  onMenu: (key: string) => void;
}

export const InboxRowItem = memo(function InboxRowItem(props: InboxRowItemProps) {
  const { row, roster, isCurrent, isDeleted, onSelect, onMenu } = props;
  const { key, actorPrincipalId, state, text, kind, detail } = row;
  const isNew = !isDeleted && countsAsNew(row);
  const decisions = (kind === "session_concluded" && detail?.decisions?.length) || 0;
  return (
    <li>
      <PlainButton
        className={styles.row}
        data-inbox-row=""
        aria-current={isCurrent || undefined}
        data-focused={isCurrent ? "" : undefined}
        data-open-row={isCurrent || undefined}
        data-new={isNew || undefined}
        data-compact={isActivity(row) || undefined}
        onClick={() => onSelect(key)}
        onContextMenu={() => onMenu(key)}
      >
        <span className={styles.face}>
          <RowFace row={row} roster={roster} muted={!isCurrent} />
          {isNew && <i role="img" aria-label="New" className={styles.dot} />}
        </span>
        <span className={styles.words}>
          <span className={styles.top}>
            <span className={styles.headline}>
              {headline(row, nameIn(roster, actorPrincipalId))}
            </span>
            {state.flagged && (
              <Flag className={styles.flag} size={12} role="img" aria-label="Flagged" />
            )}
            <RelativeTime iso={row.at} className={styles.time} />
          </span>
          <RowFacts row={row}>
            {decisions > 0 && <span>{plural(decisions, "decision")}</span>}
          </RowFacts>
          {text && (
            <span className={styles.text}>{truncate(stripMarkdown(text), TEXT_LENGTH)}</span>
          )}
        </span>
      </PlainButton>
    </li>
  );
});
