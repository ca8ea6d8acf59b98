import type { MouseEvent } from "react";
import { HitRow } from "./hit-row.tsx";
import { PaletteIcon } from "./palette-icon.tsx";
import styles from "./palette-list.module.css";
import type { PaletteItem, PaletteRow, PaletteSection } from "./palette-rows.ts";

export interface PaletteListProps {
  id: string;
  sections: readonly PaletteSection[];
  current: PaletteRow | undefined;
  onPoint: (row: PaletteRow) => void;
  onChoose: (row: PaletteRow, event: MouseEvent) => void;
}

/** Names a row for the field that has the keyboard. */
export const rowElementId = (listId: string, row: PaletteRow): string =>
  `${listId}-${encodeURIComponent(row.id)}`;

/** The rows under their headings. The keyboard stays in the field above. */
export function PaletteList({ id, sections, current, onPoint, onChoose }: PaletteListProps) {
  return (
    <div role="listbox" id={id} aria-label="Results">
      {sections.map((section, index) => (
        // biome-ignore lint/a11y/useSemanticElements: a group of options is no group of fields
        <div key={section.id} role="group" aria-label={section.heading}>
          {section.heading !== sections[index - 1]?.heading && (
            // The group has it as its name: a list of options holds nothing else.
            <p aria-hidden className={styles.heading}>
              {section.heading}
            </p>
          )}
          {section.rows.map((row) => (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the field above has the keys
            <div
              key={row.id}
              id={rowElementId(id, row)}
              role="option"
              tabIndex={-1}
              aria-selected={row.id === current?.id}
              className={styles.row}
              data-testid={"item" in row ? row.item.testId : undefined}
              onMouseMove={() => onPoint(row)}
              onMouseDown={(event) => event.preventDefault()}
              onClick={(event) => onChoose(row, event)}
            >
              {"hit" in row ? <HitRow hit={row.hit} /> : <ItemRow item={row.item} />}
            </div>
          ))}
        </div>
      ))}
    </div>
  );
}

function ItemRow({ item: { icon, agent, label, hint } }: { item: PaletteItem }) {
  return (
    <>
      <span className={styles.icon}>
        <PaletteIcon name={icon} agent={agent} />
      </span>
      <span className={styles.label}>{label}</span>
      {hint && <kbd className={styles.cap}>{hint}</kbd>}
    </>
  );
}
