import type { DiffHunk } from "@quillmere/changes/line-diff.ts";
import { type CSSProperties, useDeferredValue, useMemo, useState } from "react";
import { PlainButton } from "../controls/plain-button.tsx";
import {
  diffSections,
  isWholeFile,
  lineCount,
  linesLabel,
  numberDigits,
  PAGE,
  showMoreLabel,
  type WholeFile,
} from "./diff-pages.ts";
import { heightOf, SectionTables } from "./diff-section.tsx";
import styles from "./diff-table.module.css";

/** Lines drawn at once. What lies below the screen follows when the browser has time. */
const FIRST_PAINT = 60;

export type DiffMode = "unified" | "split";

export interface DiffTableProps {
  hunks: readonly DiffHunk[];
  /** Tells the language. */
  path: string;
  mode: DiffMode;
  /** How many lines show before the button for more. */
  firstPage?: number;
  /** Without a frame, inside something that has one. */
  bare?: boolean;
  /** Whether the hunks' numbers are positions in the file. */
  lineNumbers?: boolean;
  /** Draws the change as a whole file, if it is one. */
  whole?: WholeFile;
}

/** The one table behind every diff on screen. */
export function DiffTable(props: DiffTableProps) {
  const { hunks, path, mode, firstPage = PAGE, bare = false, lineNumbers = true } = props;
  const [limit, setLimit] = useState(firstPage);
  const [side, setSide] = useState<Side>();
  const drawn = useDeferredValue(limit, Math.min(firstPage, FIRST_PAINT));
  const sections = useMemo(() => diffSections(hunks), [hunks]);
  const total = lineCount(hunks);
  const whole = isWholeFile(hunks, props.whole) ? props.whole : undefined;
  const layout = whole ? "whole" : mode;
  const digits: CSSProperties & { "--digits": number } = { "--digits": numberDigits(hunks) };
  return (
    <div
      className={styles.diff}
      data-bare={bare}
      data-whole={whole}
      data-side={layout === "split" ? side : undefined}
      style={digits}
      onPointerDown={({ target }) => setSide(sideOf(target))}
    >
      {whole && (
        <div className={styles.header}>
          <span className={styles.badge}>{whole === "created" ? "New file" : "Deleted file"}</span>
          {linesLabel(total)}
        </div>
      )}
      {sections.map((section) => {
        const { start, length } = section;
        const shown = Math.min(length, drawn - start);
        const awaited = Math.min(length, limit - start) - Math.max(0, shown);
        return [
          shown > 0 && (
            <SectionTables
              key={start}
              section={section}
              shown={shown}
              layout={layout}
              path={path}
              lineNumbers={lineNumbers}
            />
          ),
          awaited > 0 && (
            <div key={`awaited ${start}`} className={styles.awaited} style={heightOf(awaited)} />
          ),
        ];
      })}
      {total > limit && (
        <PlainButton className={styles.more} onClick={() => setLimit(limit + PAGE)}>
          {showMoreLabel(total - limit, total)}
        </PlainButton>
      )}
    </div>
  );
}

/** The half of a split diff in which a selection begins: only its code is copied. */
type Side = "old" | "new";

function sideOf(target: EventTarget): Side | undefined {
  const cell = target instanceof Element ? target.closest("td") : null;
  return cell ? (cell.cellIndex < 2 ? "old" : "new") : undefined;
}
