import { Bookmark } from "lucide-react";
import { useState } from "react";
import { SecondaryButton } from "../../../controls/button.tsx";
import { TextField } from "../../../controls/field.tsx";
import styles from "./naming.module.css";

export interface NameCurrentProps {
  /** Rises each time that somebody asks for a name from elsewhere: the form opens. */
  ask: number;
  /** Answers why it could not be named. */
  onName: (name: string) => Promise<string | undefined>;
}

/** Names what the doc says now. */
export function NameCurrent({ ask, onName }: NameCurrentProps) {
  const [isOpen, setOpen] = useState(ask > 0);
  const [asked, setAsked] = useState(ask);
  const [name, setName] = useState("");
  const [error, setError] = useState<string>();
  const [isBusy, setBusy] = useState(false);
  if (ask !== asked) {
    setAsked(ask);
    setOpen(true);
  }

  const submit = async () => {
    const wanted = name.trim();
    if (isBusy || wanted === "") return;
    setBusy(true);
    const refusal = await onName(wanted);
    setBusy(false);
    setError(refusal);
    if (refusal) return;
    setName("");
    setOpen(false);
  };
  if (!isOpen) {
    const open = () => {
      setError(undefined);
      setOpen(true);
    };
    return (
      <SecondaryButton className={styles.opener} onClick={open}>
        <Bookmark size={14} />
        Name current version
      </SecondaryButton>
    );
  }
  return (
    <div className={styles.current}>
      <TextField
        autoFocus
        label="Name for the current version"
        placeholder="Like Sent to legal"
        maxLength={100}
        value={name}
        onValueChange={setName}
        error={error}
        onEnter={() => void submit()}
        onKeyDown={(event) => {
          if (event.key !== "Escape") return;
          event.stopPropagation();
          setOpen(false);
        }}
      />
      <SecondaryButton disabled={isBusy || name.trim() === ""} onClick={() => void submit()}>
        {isBusy ? "Saving…" : "Name"}
      </SecondaryButton>
    </div>
  );
}
