import { type CSSProperties, memo, useMemo } from "react";
import { type DiffLayout, diffRows } from "./diff-layout.ts";
import type { DiffSection } from "./diff-pages.ts";
import { DiffRowCells, type RowContext } from "./diff-rows.tsx";
import styles from "./diff-table.module.css";
import { markedPieces } from "./marked-pieces.ts";

/** Rows of one table. The browser leaves tables far from the screen out of its layout. */
const TABLE_ROWS = 40;

interface SectionTablesProps extends RowContext {
  section: DiffSection;
  /** How many of the section's lines to draw. */
  shown: number;
  layout: DiffLayout;
}

export const SectionTables = memo(function SectionTables(props: SectionTablesProps) {
  const { section, shown, layout, ...context } = props;
  const pieces = useMemo(() => markedPieces(section), [section]);
  const rows = useMemo(() => diffRows(pieces, shown, layout), [pieces, shown, layout]);
  const tables = Array.from({ length: Math.ceil(rows.length / TABLE_ROWS) }, (_, index) =>
    rows.slice(index * TABLE_ROWS, (index + 1) * TABLE_ROWS),
  );
  return tables.map((some) => (
    <div key={some[0]?.key} className={styles.section} style={heightOf(some.length)}>
      <table className={styles.table}>
        <Columns layout={layout} />
        <tbody>
          {some.map((row) => (
            <DiffRowCells key={row.key} row={row} columns={COLUMN_COUNT[layout]} {...context} />
          ))}
        </tbody>
      </table>
    </div>
  ));
});

/** The place that rows take before they are drawn. */
export const heightOf = (rows: number): CSSProperties & { "--rows": number } => ({
  "--rows": rows,
});

const COLUMN_COUNT = { unified: 3, split: 4, whole: 2 } as const;

function Columns({ layout }: { layout: DiffLayout }) {
  return (
    <colgroup>
      <col className={styles.numbers} />
      {layout === "unified" && <col className={styles.numbers} />}
      <col />
      {layout === "split" && <col className={styles.numbers} />}
      {layout === "split" && <col />}
    </colgroup>
  );
}
