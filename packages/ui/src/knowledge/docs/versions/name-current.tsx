import { Bookmark } from "lucide-react";
import { useRef, useState } from "react";
import { SecondaryButton } from "../../../controls/button.tsx";
import { TextField } from "../../../controls/field.tsx";
import { useOpener } from "../../../keyboard/use-opener.ts";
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
  /** What had the focus before the field: who saved in the middle of a sentence writes on there. */
  const before = useRef<EventTarget>(null);
  const form = useRef<HTMLDivElement>(null);
  const { opener, leaveForm } = useOpener();
  if (ask !== asked) {
    setAsked(ask);
    setOpen(true);
  }

  const close = () => {
    const { activeElement, body } = document;
    // Who has gone elsewhere while the name was on its way stays there.
    const isHere = activeElement === body || form.current?.contains(activeElement);
    leaveForm();
    setOpen(false);
    if (isHere && before.current instanceof HTMLElement) before.current.focus();
  };
  const submit = async () => {
    const wanted = name.trim();
    if (isBusy || wanted === "") return;
    setBusy(true);
    const refusal = await onName(wanted);
    setBusy(false);
    setError(refusal);
    if (refusal) return;
    setName("");
    close();
  };
  if (!isOpen) {
    const open = () => {
      setError(undefined);
      setOpen(true);
    };
    return (
      <SecondaryButton ref={opener} className={styles.opener} onClick={open}>
        <Bookmark size={14} />
        Name current version
      </SecondaryButton>
    );
  }
  return (
    <div ref={form} className={styles.current}>
      <TextField
        autoFocus
        label="Name for the current version"
        placeholder="Like Sent to legal"
        maxLength={100}
        value={name}
        onFocus={({ relatedTarget }) => {
          before.current = relatedTarget;
        }}
        onValueChange={setName}
        error={error}
        onEnter={() => void submit()}
        onKeyDown={(event) => {
          if (event.key !== "Escape") return;
          event.stopPropagation();
          close();
        }}
      />
      <SecondaryButton disabled={isBusy || name.trim() === ""} onClick={() => void submit()}>
        {isBusy ? "Saving…" : "Name"}
      </SecondaryButton>
    </div>
  );
}
