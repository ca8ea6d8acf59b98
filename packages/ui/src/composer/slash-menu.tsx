import { appTreatment } from "@quillmere/session-runtime/app-treatment.ts";
import type { SlashMenuEntry } from "@quillmere/session-runtime/slash-menu.ts";
import styles from "./slash-menu.module.css";
import { shownRows } from "./slash-rows.ts";

export interface SlashMenuProps {
  id: string;
  rows: readonly SlashMenuEntry[];
  selected: number;
  onTake: (entry: SlashMenuEntry) => void;
}

/** The id by which the text box names the selected row to a screen reader. */
export const slashRowId = (menuId: string, place: number) => `${menuId}-${place}`;

/** The commands that "/" offers. The focus stays in the text box. */
export function SlashMenu({ id, rows, selected, onTake }: SlashMenuProps) {
  const { first, shown, hidden } = shownRows(rows, selected);
  return (
    <div className={styles.menu}>
      <div id={id} role="listbox" aria-label="Slash commands">
        {shown.map((entry, place) => {
          const { runsHere, note } = appTreatment(entry);
          return (
            <div
              key={entry.name}
              id={slashRowId(id, first + place)}
              role="option"
              tabIndex={-1}
              className={styles.row}
              aria-selected={first + place === selected}
              aria-disabled={!runsHere}
              title={note}
              onMouseDown={(event) => {
                event.preventDefault();
                onTake(entry);
              }}
            >
              <b>
                /{entry.name} {entry.args}
              </b>
              <span>{note}</span>
            </div>
          );
        })}
      </div>
      {hidden > 0 && <p className={styles.more}>{hidden} more, keep typing to narrow</p>}
    </div>
  );
}
