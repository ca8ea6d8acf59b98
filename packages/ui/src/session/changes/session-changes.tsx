import { startTransition, useCallback, useState } from "react";
import { QuietButton } from "../../controls/button.tsx";
import { Segmented } from "../../controls/segmented.tsx";
import { FilesChanged } from "../../diff/files-changed.tsx";
import { FullDiffLink, FullDiffOpener } from "../../diff/full-diff.tsx";
import { useStoredChoice } from "../../live/use-stored-choice.ts";
import { SessionRootContext, useSessionRoot } from "../context.tsx";
import { type ChangesView, useChangesClient } from "./changes-client.ts";
import { ChangesSummary } from "./changes-summary.tsx";
import { ChangesViewer } from "./changes-viewer.tsx";
import { ALL_UNDONE, LOAD_FAILED, nothingChangedNote } from "./changes-words.ts";
import { Commits } from "./commits.tsx";
import { FileBody } from "./file-body.tsx";
import { withUnknownTally } from "./file-tallies.ts";
import type { FileTarget } from "./open-files.ts";
import styles from "./session-changes.module.css";
import { useAnswer } from "./use-answer.ts";

const VIEW_KEY = "quillmere.changes.view";

export interface SessionChangesProps {
  sessionId: string;
  /** Another value reads the changes anew. */
  refreshKey?: number;
  /** The folder that paths are shown against; else the one that the page around it knows. */
  root?: string | null;
  /** The file to open at. Each new record opens again. */
  openAt?: FileTarget;
  /** Shows the full view only: every file with its diffs, to read from top to bottom. */
  page?: boolean;
}

/** What a session changed: its files, net or turn by turn, and its commits. */
export function SessionChanges({ root, ...props }: SessionChangesProps) {
  const pageRoot = useSessionRoot();
  return (
    <SessionRootContext value={root ?? pageRoot}>
      <ChangesBody key={props.sessionId} {...props} />
    </SessionRootContext>
  );
}

function ChangesBody(props: Omit<SessionChangesProps, "root">) {
  const { sessionId, refreshKey = 0, openAt, page = false } = props;
  const client = useChangesClient();
  const [view, setView] = useStoredChoice<ChangesView>(VIEW_KEY, ["net", "turns"]);
  const [isFull, setFull] = useState(false);
  const read = useCallback(async () => {
    const told = await client.changes({ sessionId, view });
    return { ...told, files: told.files.map(withUnknownTally) };
  }, [client, sessionId, view, refreshKey]);
  const { answer, hasFailed } = useAnswer(read);

  if (hasFailed) return <p className={styles.line}>{LOAD_FAILED}</p>;
  if (!answer) return <p className={styles.line}>Reading what this session changed…</p>;
  const { files, commits = [], gitRecords = 0, readsRepository = false } = answer;
  const viewSwitch = gitRecords > 0 && <ViewSwitch view={view} onChange={setView} />;
  if (files.length === 0 && commits.length === 0) {
    return viewSwitch && view === "net" ? (
      <div className={styles.undone}>
        {viewSwitch}
        <p className={styles.line}>{ALL_UNDONE}</p>
      </div>
    ) : (
      <p className={styles.line}>{nothingChangedNote(answer)}</p>
    );
  }
  // While another view is on its way, all that is shown is still of the last one.
  const shown = answer.view ?? view;
  return (
    <div className={styles.changes}>
      <ChangesSummary answer={answer} view={shown} viewSwitch={viewSwitch}>
        {!page && (
          <FullViewButton
            isFull={isFull}
            onChange={(isFull) => startTransition(() => setFull(isFull))}
          />
        )}
      </ChangesSummary>
      {files.length > 0 &&
        (page || isFull ? (
          <FilesChanged
            files={files}
            sessionId={sessionId}
            renderBody={(file, mode) => (
              <FileBody
                key={shown}
                file={file}
                sessionId={sessionId}
                mode={mode}
                readsRepository={readsRepository}
                view={shown}
                section
              />
            )}
          />
        ) : (
          <ChangesViewer
            files={files}
            sessionId={sessionId}
            readsRepository={readsRepository}
            openAt={openAt}
            view={shown}
          />
        ))}
      <Commits commits={commits} sessionId={sessionId} readsRepository={readsRepository} />
    </div>
  );
}

interface FullViewButtonProps {
  isFull: boolean;
  onChange: (isFull: boolean) => void;
}

function FullViewButton({ isFull, onChange }: FullViewButtonProps) {
  return isFull ? (
    <QuietButton size="small" onClick={() => onChange(false)}>
      Close full view
    </QuietButton>
  ) : (
    <FullDiffOpener onOpen={() => onChange(true)}>
      <FullDiffLink label="Open full view" />
    </FullDiffOpener>
  );
}

interface ViewSwitchProps {
  view: ChangesView;
  onChange: (view: ChangesView) => void;
}

function ViewSwitch({ view, onChange }: ViewSwitchProps) {
  return (
    <Segmented
      label="Changes view"
      value={view}
      options={[
        { value: "net", label: "Net change" },
        { value: "turns", label: "By turn" },
      ]}
      onChange={onChange}
    />
  );
}
