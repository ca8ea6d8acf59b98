import { useEffect, useRef } from "react";
import { showWhole } from "../../../screen/show-whole.ts";
import styles from "./picker.module.css";
import { RefRow } from "./ref-row.tsx";
import type { RefChoice, RefSearch } from "./ref-search.ts";

export interface RefPickerProps extends RefSearch {
  id: string;
  query: string;
  /** The index of the highlighted choice. */
  active: number;
  onPick: (choice: RefChoice) => void;
  onHover: (index: number) => void;
}

/** What "@" offers, under the caret. The focus stays in the text. */
export function RefPicker({ id, query, choices, isBusy, hasFailed, ...list }: RefPickerProps) {
  const { active, onPick, onHover } = list;
  const picker = useRef<HTMLDivElement>(null);
  // Whoever writes at the foot of the page sees the choices as well.
  useEffect(() => {
    showWhole(picker.current);
  }, [choices.length]);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a press must not take the focus away
    <div ref={picker} className={styles.picker} onMouseDown={(event) => event.preventDefault()}>
      {choices.length === 0 && (
        <p className={styles.note}>{pickerNote(query, { isBusy, hasFailed })}</p>
      )}
      <div id={id} role="listbox" aria-label="Include an issue or session">
        {choices.map((choice, index) => (
          <RefRow
            key={choice.key}
            id={refRowId(id, index)}
            choice={choice}
            hasDetail
            isActive={index === Math.min(active, choices.length - 1)}
            onHover={() => onHover(index)}
            onPick={() => onPick(choice)}
          />
        ))}
      </div>
      {choices.length > 0 && (
        <p className={styles.keys}>↑↓ to choose, ↵ to include, esc to close</p>
      )}
    </div>
  );
}

/** The id by which a text box names the highlighted row to a screen reader. */
export const refRowId = (pickerId: string, index: number) => `${pickerId}-${index}`;

function pickerNote(query: string, search: Omit<RefSearch, "choices">): string {
  if (!query.trim()) return "Type to find an issue or a session.";
  if (search.hasFailed) return "Search isn't answering. Keep typing to try again.";
  return search.isBusy ? "Searching…" : "No issue or session matches.";
}
