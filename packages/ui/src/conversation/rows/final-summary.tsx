import { sessionLineTotals } from "@quillmere/changes/file-summaries.ts";
import type { FileSummary } from "@quillmere/schema/procedures/session-changes.ts";
import { CircleCheck } from "lucide-react";
import { useMemo } from "react";
import { SecondaryButton } from "../../controls/button.tsx";
import { Counts } from "../../diff/counts.tsx";
import type { ConversationItem } from "../fold/item.ts";
import styles from "./final-summary.module.css";
import { workSentence } from "./work-sentence.ts";

export interface FinalSummaryProps {
  items: readonly ConversationItem[];
  files: readonly FileSummary[];
  /** The run is over; else the turn is back with the person. */
  ended: boolean;
  /** Whose turn it is, if not the reader's. */
  answerer?: string;
  onReview?: () => void;
}

/** The closing line under the agent's last message. */
export function FinalSummary({ items, files, ended, answerer, onReview }: FinalSummaryProps) {
  const work = useMemo(() => workSentence(items, files), [items, files]);
  if (!work && !ended) return null;
  const turn = answerer ? `Waiting for ${answerer}.` : "Your turn.";
  const totals = sessionLineTotals(files);
  return (
    <p className={styles.summary}>
      <CircleCheck size={14} aria-hidden />
      <span>
        <b>{ended ? "Finished." : turn}</b> {work}
      </span>
      {files.length > 0 && totals.state !== "unknown" && <Counts counts={totals} />}
      {files.length > 0 && onReview && (
        <SecondaryButton onClick={onReview}>Review changes</SecondaryButton>
      )}
    </p>
  );
}
