import { QuietButton, SecondaryButton } from "../controls/button.tsx";
import { TextField } from "../controls/field.tsx";
import { useFirstEscape } from "../keyboard/first-escape.ts";
import styles from "./rename-form.module.css";

export interface RenameFormProps {
  draft: string;
  saving: boolean;
  /** Why the last name was refused. */
  error?: string;
  onDraft: (draft: string) => void;
  onSave: () => void;
  onCancel: () => void;
}

const LONGEST_NAME = 80;

/** Escape leaves the form, and what it stands in stays open. */
export function RenameForm(props: RenameFormProps) {
  const { draft, saving, error, onDraft, onSave, onCancel } = props;
  const canSave = !saving && draft.trim() !== "";
  useFirstEscape(onCancel);
  return (
    <div className={styles.form}>
      <TextField
        autoFocus
        onFocus={({ target }) => target.select()}
        label="Workspace name"
        maxLength={LONGEST_NAME}
        readOnly={saving}
        value={draft}
        onValueChange={onDraft}
        onEnter={() => canSave && onSave()}
        error={error}
      />
      <div className={styles.buttons}>
        <QuietButton size="small" onClick={onCancel}>
          Cancel
        </QuietButton>
        <SecondaryButton size="small" disabled={!canSave} onClick={onSave}>
          {saving ? "Saving" : "Save"}
        </SecondaryButton>
      </div>
    </div>
  );
}
