import { useState } from "react";
import { useKeptText } from "../composer/use-kept-text.ts";
import { PrimaryButton, SecondaryButton } from "../controls/button.tsx";
import { TextField } from "../controls/field.tsx";
import { Dialog } from "../dialogs/dialog.tsx";

const MAX_NAME = 120;

export interface SessionRenameDialogProps {
  title: string;
  /** The place of a half-written name. */
  draftKey: string;
  onClose: () => void;
  /** Null brings the automatic title back. Answers why it was refused, or nothing. */
  onRename: (name: string | null) => Promise<string | undefined>;
}

export function SessionRenameDialog(props: SessionRenameDialogProps) {
  const { title, draftKey, onRename } = props;
  const { text: name = title, write, close } = useKeptText(draftKey, title);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  const onClose = () => {
    close();
    props.onClose();
  };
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
        readOnly={isBusy}
        value={name}
        onValueChange={write}
        onEnter={rename}
        onFocus={({ target }) => target.select()}
        error={error}
      />
    </Dialog>
  );
}
