import type { MemoryReviewRow } from "@quillmere/schema/procedures/memory.ts";
import { useState } from "react";
import { countLabel } from "../../format/text.ts";
import { SideReadRetry } from "../../screen/side-read.tsx";
import styles from "./memory-review.module.css";
import { type MemoryReviewActions, MemoryRow } from "./memory-row.tsx";

export interface MemoryReviewProps {
  /** Nothing while they are read. */
  memories?: readonly MemoryReviewRow[];
  /** There are older ones. */
  truncated?: boolean;
  failed?: boolean;
  actions: MemoryReviewActions;
  /** After every write that was done. */
  onChanged: () => void;
}

/** Everything that memory holds for the reader, to look up, correct and forget. */
export function MemoryReview({ memories, truncated, failed, ...acts }: MemoryReviewProps) {
  const [openKey, setOpenKey] = useState<string>();
  const known = failed ? undefined : memories;
  return (
    <section aria-label="Your memories" className={styles.review}>
      <h3>
        Memories {known && <data value={known.length}>{countLabel(known.length, !truncated)}</data>}
      </h3>
      {failed && (
        <SideReadRetry
          label="Memories could not be loaded. Nothing was changed."
          onRetry={acts.onChanged}
        />
      )}
      {!failed && !memories && (
        <div aria-busy="true">
          {[40, 55, 70].map((width) => (
            <i key={width} className={styles.skeleton} style={{ width: `${width}%` }} />
          ))}
        </div>
      )}
      {known?.length === 0 && (
        <p className={styles.quiet}>
          Nothing remembered yet. What sessions and people remember shows here, each linked to where
          it came from.
        </p>
      )}
      {known?.map((memory) => {
        const key = `${memory.kind} ${memory.id}`;
        const isOpen = key === openKey;
        return (
          <MemoryRow
            key={key}
            memory={memory}
            isOpen={isOpen}
            onToggle={() => setOpenKey(isOpen ? undefined : key)}
            {...acts}
          />
        );
      })}
      {known && truncated && (
        <p className={styles.quiet}>Showing the newest. Search finds the rest.</p>
      )}
    </section>
  );
}
