/*
 * Asks for confirmation, then deletes the given issues one after another. A refusal does not stop
 * the run: it is noted and the next issue is tried. Afterwards the caller hears which ones are
 * gone, and the dialog either closes or stays open with the reasons. While the run lasts it can be
 * neither closed nor started again.
 */
import type { IssueRow } from "@quillmere/schema/procedures/issues.ts";
import { plural, sentenceOf } from "@quillmere/schema/words.ts";
import { useState } from "react";
import { DangerButton, SecondaryButton } from "../controls/button.tsx";
import { Modal } from "../dialogs/modal.tsx";
import styles from "./delete-issues-dialog.module.css";
import { scopeNote } from "./delete-words.ts";

export interface DeleteIssuesDialogProps {
  /** At least one. */
  issues: readonly IssueRow[];
  /** Rejects with the sentence that says why not. */
  remove: (entityId: string) => Promise<void>;
  /** Gets those that are gone, also when others were refused. */
  onDeleted: (entityIds: string[]) => void;
  /**
   * Called by cancelling, and by a run in which nothing was refused.
   */
  onClose: () => void;
}

/** Asks first, and names each issue that could not be deleted. It stays open until all were tried. */
export function DeleteIssuesDialog(props: DeleteIssuesDialogProps) {
  const { issues, remove, onDeleted, onClose } = props;
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  // Set for a single issue, which is then named by its ref and title; several are only counted.
  const only = issues.length === 1 ? issues[0] : undefined;
  // Also given to the modal, so its own ways of closing are held back during a run too.
  const close = () => {
    if (!isBusy) onClose();
  };
  const run = async () => {
    setBusy(true);
    setError(undefined);
    const deleted: string[] = [];
    const failures: string[] = [];
    for (const { entityId, ref } of issues) {
      try {
        await remove(entityId);
        deleted.push(entityId);
      } catch (refusal) {
        // The final full stop is dropped because the reasons are joined with their own. An empty
        // reason gets a general one.
        const reason = sentenceOf(refusal).replace(/\.$/, "");
        failures.push(`${ref}: ${reason || "the API could not be reached"}`);
      }
    }
    setBusy(false);
    // Comes before closing and also after a partial failure, so the caller can drop the deleted
    // rows while the dialog still shows the rest.
    if (deleted.length > 0) onDeleted(deleted);
    if (failures.length === 0) return onClose();
    // If one of three is refused, the text reads "Deleted 2 of 3. " followed by that issue's ref
    // and reason. If all are refused, only the reasons appear.
    const done = deleted.length > 0 ? `Deleted ${deleted.length} of ${issues.length}. ` : "";
    setError(`${done}${failures.join(". ")}.`);
  };

  const them = only ? "it" : "them";
  const title = only ? `Delete ${only.ref}?` : `Delete ${issues.length} issues?`;
  const note = scopeNote(issues);
  return (
    <Modal label={title} width={440} place="centre" onClose={close}>
      <div className={styles.text}>
        <h2>
          {only ? (
            <>
              Delete <span className={styles.ref}>{only.ref}</span>?
            </>
          ) : (
            title
          )}
        </h2>
        {only && <p className={styles.title}>{only.title}</p>}
        <p>
          {only ? "It leaves" : "They leave"} the Issues list, search and the inbox. Sessions that
          worked {them} keep their history, and Quillmere records who deleted {them}. There is no
          undo.
        </p>
        {note && <p>{note}</p>}
        {error && (
          <p role="alert" className={styles.error}>
            {error}
          </p>
        )}
      </div>
      <footer className={styles.foot}>
        <SecondaryButton disabled={isBusy} onClick={close}>
          Cancel
        </SecondaryButton>
        <DangerButton disabled={isBusy} onClick={run}>
          {isBusy ? "Deleting…" : `Delete ${only ? "issue" : plural(issues.length, "issue")}`}
        </DangerButton>
      </footer>
    </Modal>
  );
}
