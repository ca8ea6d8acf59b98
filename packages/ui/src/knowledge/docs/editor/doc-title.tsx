import { useEffect, useRef, useState } from "react";
import { isEnter, isLeft } from "../../../keyboard/typing.ts";
import styles from "./doc-editor.module.css";

const MAX_TITLE = 200;

export interface DocTitleProps {
  title: string;
  isReadOnly: boolean;
  /** It waits for its first title. */
  isNew: boolean;
  /** On to the text. */
  onEnter: () => void;
  onSave: (title: string) => Promise<void>;
}

/** The doc's title, always open to write in. Leaving it saves; a refusal brings the old one back. */
export function DocTitle({ title, isReadOnly, isNew, onEnter, onSave }: DocTitleProps) {
  const [written, setWritten] = useState<string>();
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => {
    if (!isNew) return;
    field.current?.focus();
    field.current?.select();
  }, []);
  const save = async () => {
    const wanted = written?.trim();
    if (wanted && wanted !== title) await onSave(wanted);
    setWritten((latest) => (latest === written ? undefined : latest));
  };
  return (
    <h1>
      <input
        ref={field}
        aria-label="Title"
        className={styles.title}
        maxLength={MAX_TITLE}
        spellCheck={false}
        autoComplete="off"
        readOnly={isReadOnly}
        value={written ?? title}
        onChange={({ target }) => setWritten(target.value)}
        onBlur={({ target }) => {
          if (isLeft(target)) void save();
        }}
        onKeyDown={(event) => {
          if (!isEnter(event)) return;
          event.preventDefault();
          onEnter();
        }}
      />
    </h1>
  );
}
