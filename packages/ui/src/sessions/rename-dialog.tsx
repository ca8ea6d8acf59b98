import { useState } from "react";
import { PrimaryButton, SecondaryButton } from "../controls/button.tsx";
import { TextField } from "../controls/field.tsx";
import { Dialog } from "../dialogs/dialog.tsx";

const MAX_NAME = 120;

export interface SessionRenameDialogProps {
  title: string;
  onClose: () => void;
  /** Null brings the automatic title back. Answers why it was refused, or nothing. */
  onRename: (name: string | null) => Promise<string | undefined>;
}

export function SessionRenameDialog({ title, onClose, onRename }: SessionRenameDialogProps) {
  const [name, setName] = useState(title);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  const rename = async () => {
    if (isBusy) return;
    setBusy(true);
    setError(undefined);
    const refusal = await onRename(name.trim() || null);
    setBusy(false);
    if (refusal) setError(refusal);
    else onClose();
  };
  return (
    <Dialog
      title="Rename session"
      detail="Leave it blank to go back to the automatic title."
      width={440}
      onClose={onClose}
      foot={
        <>
          <SecondaryButton onClick={onClose}>Cancel</SecondaryButton>
          <PrimaryButton disabled={isBusy} onClick={rename}>
            {isBusy ? "Saving…" : "Rename"}
          </PrimaryButton>
        </>
      }
    >
      <TextField
        label="Session name"
        maxLength={MAX_NAME}
        value={name}
        onValueChange={setName}
        onEnter={rename}
        onFocus={({ target }) => target.select()}
        error={error}
      />
    </Dialog>
  );
}
