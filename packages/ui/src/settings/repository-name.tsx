import type { GitHubRepositoryRow } from "@quillmere/schema/procedures/github.ts";
import { Lock } from "lucide-react";
import type { ReactNode } from "react";
import styles from "./github-repository.module.css";
import { repositoryHistory } from "./github-words.ts";

export interface RepositoryNameProps {
  row: GitHubRepositoryRow;
  now: number;
  /** Its marks. */
  children?: ReactNode;
}

/** A repository on GitHub, and how it came here. */
export const RepositoryName = ({ row, now, children }: RepositoryNameProps) => (
  <div className={styles.words}>
    <p className={styles.name}>
      <code>{row.fullName}</code>
      {row.private && (
        <span className={styles.private}>
          <Lock size={12} />
          Private
        </span>
      )}
      {children}
    </p>
    <p className={styles.history}>{repositoryHistory(row, now)}</p>
  </div>
);
