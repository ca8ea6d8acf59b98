import type { FileChange } from "@quillmere/schema/file-changes.ts";
import type { FileSummary } from "@quillmere/schema/procedures/session-changes.ts";
import { useCallback, useState } from "react";
import type { DiffMode } from "../../diff/diff-table.tsx";
import { FileDiff } from "../../diff/file-diff.tsx";
import type { EditTool } from "../../diff/file-diff-model.ts";
import { FullDiffOpener } from "../../diff/full-diff.tsx";
import { type ChangesView, useChangesClient } from "./changes-client.ts";
import { notShownNote } from "./changes-words.ts";
import styles from "./file-body.module.css";
import { ReadFromRepository } from "./read-from-repository.tsx";
import { useAnswer } from "./use-answer.ts";

export interface FileBodyProps {
  file: FileSummary;
  sessionId: string;
  mode: DiffMode;
  view: ChangesView;
  commit?: string;
  readsRepository?: boolean;
  /** Shows every edit at once, each under its number. */
  section?: boolean;
}

/** The edits of an open file. Those that the session's answer left out are read now. */
export function FileBody(props: FileBodyProps) {
  const { file, sessionId, mode, view, commit, readsRepository = false, section = false } = props;
  const { path, edits } = file;
  const client = useChangesClient();
  const isPartial = file.changes.length < edits;
  const read = useCallback(
    () => client.fileChanges({ sessionId, path, view, commit }),
    [client, sessionId, path, edits, view, commit],
  );
  const { answer, isReading, hasFailed } = useAnswer(isPartial ? read : undefined);
  const [whole, setWhole] = useState<ReadonlyMap<string, FileChange>>(new Map());

  const loaded = answer?.file?.changes ?? [];
  const changes = loaded.length > file.changes.length ? loaded : file.changes;
  const note = !isReading && notShownNote({ ...file, changes });
  const isOnly = changes.length === 1;
  return (
    // A link to where one stands already would do nothing.
    <FullDiffOpener onOpen={null}>
      {isReading && <p className={styles.note}>Loading this file’s edits…</p>}
      {hasFailed && (
        <p className={styles.note}>
          Couldn’t load this file’s edits. Its counts above are still right.
        </p>
      )}
      {note && <p className={styles.note}>{note}</p>}
      {changes.map((carried, index, { length: total }) => {
        const { toolUseId } = carried;
        const read = whole.get(toolUseId);
        const change = read ?? carried;
        const isPlain = section || (isOnly && change.outcome !== "error");
        return (
          <div key={toolUseId} className={styles.edit} data-plain={isPlain}>
            <FileDiff
              // One that was just read opens by itself.
              key={read ? "read" : "carried"}
              change={change}
              tool={toolContextFor(change)}
              mode={mode}
              defaultOpen={read !== undefined}
              section={isPlain ? { index, total } : undefined}
            />
            {readsRepository && carried.blobs && !read && (
              <ReadFromRepository
                edit={{ sessionId, path, view, commit, toolUseId }}
                onRead={(found) => setWhole((last) => new Map(last).set(toolUseId, found))}
              />
            )}
          </div>
        );
      })}
    </FullDiffOpener>
  );
}

/** How an edit came out, as far as its record says: the call itself is not at hand. */
function toolContextFor({ outcome = "ok", resultContent }: FileChange): EditTool {
  return { status: outcome, resultContent };
}
