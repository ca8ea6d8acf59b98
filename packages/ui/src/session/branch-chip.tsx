import { GitBranch } from "lucide-react";
import { useCopied } from "../controls/copy-button.tsx";
import { PlainButton } from "../controls/plain-button.tsx";
import type { Worktree } from "../conversation/fold/run.ts";
import styles from "./session-header.module.css";
import { worktreeTitle } from "./session-header-words.ts";

const COPIED_MS = 1_500;

export interface BranchChipProps extends Worktree {
  /** Where the run works. */
  folder?: string | null;
}

/** The branch of a run that works beside the person's checkout. A press copies its name. */
export function BranchChip({ branch, checkout, folder }: BranchChipProps) {
  const { isCopied, copy } = useCopied(COPIED_MS);
  return (
    <PlainButton
      className={styles.branch}
      title={worktreeTitle({ branch, checkout }, folder)}
      onClick={() => void copy(branch)}
    >
      <GitBranch size={12} aria-hidden />
      <span>{isCopied ? "Copied" : branch}</span>
    </PlainButton>
  );
}
