import { useEffect, useRef, useState } from "react";
import { useDraft } from "../../../composer/use-draft.ts";
import { isEnter, isLeft } from "../../../keyboard/typing.ts";
import styles from "./doc-editor.module.css";

const MAX_TITLE = 200;

export interface DocTitleProps {
  title: string;
  /** The place of a half-written title. */
  draftKey: string;
  isReadOnly: boolean;
  /** It waits for its first title. */
  isNew: boolean;
  /** On to the text. */
  onEnter: () => void;
  /** Answers whether the title was taken. */
  onSave: (title: string) => Promise<boolean>;
}

/**
 * The doc's title, always open to write in. Leaving it saves; a refusal brings the old one back, and what was
 * written when the field is next written in.
 */
export function DocTitle({ title, draftKey, isReadOnly, isNew, ...events }: DocTitleProps) {
  const { onEnter, onSave } = events;
  // A title that somebody has changed since then is not to be taken back.
  const [kept, keep] = useDraft(`${draftKey}:${title}`);
  const [written, setWritten] = useState(kept || undefined);
  const field = useRef<HTMLInputElement>(null);
  const save = async () => {
    const wanted = written?.trim();
    const isTaken = !wanted || wanted === title || (await onSave(wanted));
    // The person may have gone on meanwhile.
    if (written === undefined || field.current?.value !== written) return;
    setWritten(undefined);
    keep(isTaken ? "" : written);
  };
  useEffect(() => {
    if (isNew) {
      field.current?.focus();
      field.current?.select();
    } else if (!isReadOnly) {
      // The window went before the field was left.
      void save();
    }
  }, []);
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
        onFocus={() => {
          if (kept && !isReadOnly) setWritten(kept);
        }}
        onChange={({ target }) => {
          setWritten(target.value);
          keep(target.value);
        }}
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
