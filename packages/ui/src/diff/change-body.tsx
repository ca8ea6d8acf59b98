import type { FileChange } from "@quillmere/schema/file-changes.ts";
import { useMemo } from "react";
import styles from "./change-body.module.css";
import { changeBodyView } from "./change-body-model.ts";
import { type DiffMode, DiffTable } from "./diff-table.tsx";
import { FidelityMark } from "./fidelity-mark.tsx";

interface ChangeBodyProps {
  change: FileChange;
  mode: DiffMode;
  /** The edit's place among the edits of its file, from 0. */
  index: number;
  total: number;
  /** The call ended without any result. */
  unrecorded: boolean;
}

/** One edit of the file that the panel shows. */
export function ChangeBody({ change, mode, index, total, unrecorded }: ChangeBodyProps) {
  const view = useMemo(() => changeBodyView(change, unrecorded), [change, unrecorded]);
  const { hunks, lineNumbers, whole, note, captureNote, outcome } = view;
  const place = total > 1 ? `Edit ${index + 1} of ${total}` : undefined;
  return (
    <div className={styles.edit}>
      {(place || captureNote || outcome) && (
        <div className={styles.strip}>
          {place && <span>{place}</span>}
          {outcome && <span data-failed={change.outcome === "error"}>{outcome}</span>}
          {captureNote && <FidelityMark note={captureNote} />}
        </div>
      )}
      {note && <p className={styles.note}>{note}</p>}
      {hunks.length > 0 && (
        <DiffTable
          path={change.path}
          firstPage={400}
          hunks={hunks}
          mode={mode}
          lineNumbers={lineNumbers}
          whole={whole}
        />
      )}
    </div>
  );
}
