import type { LineCounts } from "@quillmere/changes/line-diff.ts";
import styles from "./change-blocks.module.css";

const BLOCKS = 5;

/** Five squares that show how much of a change was added, and how much removed. */
export function ChangeBlocks({ added, removed }: LineCounts) {
  return (
    <span className={styles.blocks} aria-hidden>
      {changeBlocks(added, removed).map((kind, index) => (
        <i key={index} data-kind={kind} />
      ))}
    </span>
  );
}

export function changeBlocks(added: number, removed: number): ("add" | "remove" | "none")[] {
  const total = added + removed;
  const adds = Math.round((added / total) * BLOCKS);
  return Array.from({ length: BLOCKS }, (_, index) => {
    if (total === 0) return "none";
    return index < adds ? "add" : "remove";
  });
}
