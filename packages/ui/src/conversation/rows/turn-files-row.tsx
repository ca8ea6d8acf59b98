import { withSessionPaths } from "@quillmere/changes/session-paths.ts";
import { worktreeFileChanges } from "@quillmere/changes/worktree-changes.ts";
import type { WorktreeFileChange } from "@quillmere/schema/file-changes.ts";
import type { TurnFilesRecord } from "@quillmere/schema/turn-files.ts";
import { FileDiff as FileDiffIcon } from "lucide-react";
import { useMemo } from "react";
import { Counts } from "../../diff/counts.tsx";
import { FileDiff } from "../../diff/file-diff.tsx";
import { FullDiffLink } from "../../diff/full-diff.tsx";
import { useSessionFolders } from "../../session/context.tsx";
import { BehindCommit } from "../../why/behind-commit.tsx";
import { omittedLine, turnFilesLine } from "./turn-files.ts";
import styles from "./turn-files-row.module.css";

const FIRST_LINES = 30;

const STATUS_WORD: Record<WorktreeFileChange["status"], string> = {
  added: "Created",
  modified: "Edited",
  deleted: "Deleted",
  renamed: "Renamed",
};

export interface TurnFilesRowProps {
  eventId: string;
  record: TurnFilesRecord;
  agent?: string | null;
  /** Paths that the thread shows already, in the diffs of tool calls. */
  shownByTools?: ReadonlySet<string>;
}

/** The files that a turn, the time after it, or a commit changed, as git saw them. */
export function TurnFilesRow({ eventId, record, agent, shownByTools }: TurnFilesRowProps) {
  const folders = useSessionFolders();
  const { files, span, commit, omittedFiles = 0, root } = record;
  const changes = useMemo(
    () =>
      worktreeFileChanges({ eventId, files, span, root }, agent).map((change) =>
        withSessionPaths(change, folders),
      ),
    [eventId, files, span, root, agent, folders],
  );
  if (files.length === 0) return null;
  const sum = (side: "added" | "removed") =>
    files.reduce((total, file) => total + (file[side] ?? 0), 0);
  return (
    <div className={styles.files}>
      <p className={styles.line}>
        <FileDiffIcon size={14} aria-hidden />
        {turnFilesLine(record)}
        <Counts counts={{ added: sum("added"), removed: sum("removed") }} />
        <FullDiffLink label="Open full view" />
      </p>
      {span === "commit" && commit && (
        <p className={`${styles.line} ${styles.note}`}>
          {commit.subject && `${commit.subject}. `}
          Read from the repository, so this is exactly what was committed.
          <BehindCommit sha={commit.sha} root={root} />
        </p>
      )}
      {span === "between_turns" && (
        <p className={styles.note}>
          The agent wasn’t working, so these are most likely edits made by hand.
        </p>
      )}
      {changes.map((change, place) => {
        const file = files[place];
        if (!file?.elided) {
          return (
            <FileDiff
              key={change.toolUseId}
              change={change}
              defaultOpen={!shownByTools?.has(change.path)}
              firstPage={FIRST_LINES}
            />
          );
        }
        const { added, removed, status } = file;
        return (
          <p key={change.toolUseId} className={styles.line}>
            <span className={styles.path}>
              {STATUS_WORD[status]} {change.path}
            </span>
            {added !== null && removed !== null && <Counts counts={{ added, removed }} />}
            <FullDiffLink path={change.path} />
          </p>
        );
      })}
      {omittedFiles > 0 && <p className={styles.note}>{omittedLine(omittedFiles)}</p>}
    </div>
  );
}
