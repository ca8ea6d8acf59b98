import { useState } from "react";
import { SecondaryButton } from "../../../controls/button.tsx";
import { TextField } from "../../../controls/field.tsx";
import { useDocsHost } from "../host.tsx";
import styles from "./naming.module.css";

export interface NameFormProps {
  entityId: string;
  version: number;
  /** Its present name, or "". */
  initial: string;
  /** With the new name, with null when it was taken off, and with nothing when all stays. */
  onDone: (name?: string | null) => void;
}

/** Names one version, or takes its name off. */
export function NameForm({ entityId, version, initial, onDone }: NameFormProps) {
  const { api } = useDocsHost();
  const [text, setText] = useState(initial);
  const [error, setError] = useState<string>();
  const save = async () => {
    const name = text.trim() || null;
    if ((name ?? "") === initial) return onDone();
    const named = await api.nameVersion(entityId, version, name);
    if (named.ok) onDone(name);
    else setError(named.error);
  };
  return (
    <div className={styles.form}>
      <TextField
        autoFocus
        label="Version name"
        placeholder="Name this version, like Sent to legal"
        maxLength={100}
        value={text}
        onValueChange={setText}
        onFocus={({ target }) => target.select()}
        error={error}
        onEnter={() => void save()}
        onKeyDown={(event) => {
          if (event.key !== "Escape") return;
          event.stopPropagation();
          onDone();
        }}
      />
      <SecondaryButton onClick={() => void save()}>Save</SecondaryButton>
    </div>
  );
}
