import type { LineCounts } from "@quillmere/changes/line-diff.ts";
import styles from "./counts.module.css";

interface CountsProps {
  counts?: LineCounts | null;
  /** Shows a side that is 0 as well. */
  zeros?: boolean;
}

/** "+12 −3", without a side that is 0. Draws nothing when there is nothing to count. */
export function Counts({ counts, zeros = false }: CountsProps) {
  if (!counts || (!zeros && counts.added + counts.removed === 0)) return null;
  const { added, removed } = counts;
  const isBoth = zeros || (added > 0 && removed > 0);
  return (
    <span className={styles.counts}>
      {(zeros || added > 0) && <span data-tone="added">+{added}</span>}
      {isBoth && " "}
      {(zeros || removed > 0) && <span data-tone="removed">−{removed}</span>}
    </span>
  );
}
