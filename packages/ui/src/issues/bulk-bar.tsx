/*
 * Draws the toolbar for a selection of issues. It holds no state and does nothing itself: the
 * caller passes the count and gets each press back through a callback. The tooltip lists further
 * keys that act on the selection, for which this bar has neither buttons nor callbacks.
 */
import { X } from "lucide-react";
import { QuietButton } from "../controls/button.tsx";
import { IconButton } from "../controls/icon-button.tsx";
import styles from "./bulk-bar.module.css";

export interface BulkBarProps {
  /**
   * Shown as given, even 0; whether the bar appears at all is up to the caller.
   */
  count: number;
  onDispatch: () => void;
  onAssignToMe: () => void;
  onDelete: () => void;
  onClear: () => void;
}

/** What can be done with the selected issues. */
export function BulkBar({ count, onDispatch, onAssignToMe, onDelete, onClear }: BulkBarProps) {
  return (
    <div className={styles.dock}>
      <div
        role="toolbar"
        aria-label="Selected issues"
        className={styles.bar}
        title="S status · A assignee · P priority · M project · L labels: each applies to the whole selection"
      >
        <span role="status" className={styles.count}>
          {count} selected
        </span>
        <QuietButton keys="D" onClick={onDispatch}>
          Dispatch to agent
        </QuietButton>
        <QuietButton onClick={onAssignToMe}>Assign to me</QuietButton>
        <QuietButton title="Delete from Quillmere" keys="mod+backspace" onClick={onDelete}>
          Delete
        </QuietButton>
        <IconButton label="Clear selection" shortcut="Esc" onClick={onClear}>
          <X />
        </IconButton>
      </div>
    </div>
  );
}
