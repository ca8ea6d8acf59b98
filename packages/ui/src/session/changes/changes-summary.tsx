import { sessionLineTotals } from "@quillmere/changes/file-summaries.ts";
import type { FileSummary } from "@quillmere/schema/procedures/session-changes.ts";
import { plural } from "@quillmere/schema/words.ts";
import type { ReactNode } from "react";
import { LineCounts } from "../../diff/line-counts.tsx";
import type { ChangesAnswer, ChangesView } from "./changes-client.ts";
import styles from "./changes-summary.module.css";
import {
  omittedNote,
  outcomeNote,
  sourceNote,
  truncatedNote,
  uncountedEdits,
} from "./changes-words.ts";

/** An answer whose files have every tally. */
interface CountedAnswer extends Omit<ChangesAnswer, "files"> {
  files: readonly FileSummary[];
}

export interface ChangesSummaryProps {
  answer: CountedAnswer;
  view: ChangesView;
  viewSwitch?: ReactNode;
  /** Ends the line of totals. */
  children?: ReactNode;
}

/** How much changed, where that was read from, and all that the counts leave out. */
export function ChangesSummary({ answer, view, viewSwitch, children }: ChangesSummaryProps) {
  const { totalFiles, truncatedEdits } = answer;
  const source = sourceNote(answer, view);
  const warnings = [outcomeNote(answer), truncatedNote(truncatedEdits), omittedNote(answer)];
  return (
    <section className={styles.summary} aria-label="Changes in all">
      <div className={styles.head}>
        <p className={styles.total}>
          <b>{plural(totalFiles, "file")} changed</b>
          <Lines answer={answer} />
        </p>
        {children}
        {viewSwitch && <div className={styles.switch}>{viewSwitch}</div>}
      </div>
      {source && <p>{source}</p>}
      {warnings.map(
        (warning, index) =>
          warning && (
            <p key={warning} data-tone={index === 0 ? "warn" : undefined}>
              {warning}
            </p>
          ),
      )}
    </section>
  );
}

/** The session's lines. An answer without totals is added up from its files. */
function Lines({ answer }: Pick<ChangesSummaryProps, "answer">) {
  const { files } = answer;
  const totals = sessionLineTotals(files);
  const { added = totals.added, removed = totals.removed, lineCounts = totals.state } = answer;
  const { unknownEdits = totals.unknownEdits } = answer;
  const binaryEdits =
    answer.binaryEdits ?? files.reduce((total, file) => total + file.binaryEdits, 0);
  if (lineCounts === "unknown") return ", line counts unknown";
  return (
    <>
      {" "}
      <LineCounts added={added} removed={removed} state={lineCounts} />
      {lineCounts === "partial" && `, not counting ${uncountedEdits(unknownEdits, binaryEdits)}`}
    </>
  );
}
