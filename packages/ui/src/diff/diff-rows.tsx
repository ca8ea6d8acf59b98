import { type DiffLine, hunkLabel } from "@quillmere/changes/line-diff.ts";
import { memo } from "react";
import { Code } from "./code.tsx";
import type { DiffRow } from "./diff-layout.ts";
import styles from "./diff-table.module.css";

export interface RowContext {
  /** Tells the language. */
  path: string;
  /** Whether the lines' numbers are positions in the file. */
  lineNumbers: boolean;
}

/** `columns`: of the table, for a cell that spans them all. */
export function DiffRowCells(props: RowContext & { row: DiffRow; columns: number }) {
  const { row, columns, ...context } = props;
  switch (row.kind) {
    case "header":
      return (
        <tr>
          <td className={styles.header} colSpan={columns}>
            {context.lineNumbers ? hunkLabel(row.hunk) : "Line numbers not recorded for this edit"}
          </td>
        </tr>
      );
    case "unified":
      return <UnifiedRow line={row.line} {...context} />;
    case "whole":
      return <WholeRow line={row.line} {...context} />;
    case "split":
      return <SplitCells left={row.left} right={row.right} {...context} />;
  }
}

type LineProps = RowContext & { line: DiffLine };

const UnifiedRow = memo(function UnifiedRow({ line, path, lineNumbers }: LineProps) {
  return (
    <tr data-kind={line.kind}>
      <td className={styles.number}>{lineNumbers && line.oldLine}</td>
      <td className={styles.number}>{lineNumbers && line.newLine}</td>
      <td className={styles.code}>
        <Code line={line} path={path} />
      </td>
    </tr>
  );
});

/** Plain code: what happened to the file stands above it, once. */
const WholeRow = memo(function WholeRow({ line, path, lineNumbers }: LineProps) {
  return (
    <tr>
      <td className={styles.number}>{lineNumbers && (line.newLine ?? line.oldLine)}</td>
      <td className={styles.code}>
        <Code line={line} path={path} />
      </td>
    </tr>
  );
});

type SplitProps = RowContext & { left?: DiffLine; right?: DiffLine };

const SplitCells = memo(function SplitCells({ left, right, path, lineNumbers }: SplitProps) {
  return (
    <tr>
      <td className={styles.number} data-kind={left?.kind ?? "empty"}>
        {lineNumbers && left?.oldLine}
      </td>
      <td className={`${styles.code} ${styles.divided}`} data-kind={left?.kind ?? "empty"}>
        {left && <Code line={left} path={path} />}
      </td>
      <td className={styles.number} data-kind={right?.kind ?? "empty"}>
        {lineNumbers && right?.newLine}
      </td>
      <td className={styles.code} data-kind={right?.kind ?? "empty"}>
        {right && <Code line={right} path={path} />}
      </td>
    </tr>
  );
});
