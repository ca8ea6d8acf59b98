import { useState } from "react";
import { useKeptText } from "../composer/use-kept-text.ts";
import { PlainButton } from "../controls/plain-button.tsx";
import { isComposing, isLeft } from "../keyboard/typing.ts";
import styles from "./issue-title.module.css";

const MAX_TITLE = 500;

export interface IssueTitleProps {
  title: string;
  editable: boolean;
  /** The place of a half-written title. */
  draftKey: string;
  /** What became of the last write to the issue. */
  mark?: "settled" | "rolled-back";
  /** Answers whether the title was taken. */
  onSave: (title: string) => Promise<boolean>;
}

/** An issue's title, which a press turns into a field. Leaving the field saves. */
export function IssueTitle({ title, editable, draftKey, mark, onSave }: IssueTitleProps) {
  const edited = useKeptText(draftKey, title);
  const [isOpened, setOpened] = useState(false);
  if (!editable) return <h1 className={styles.title}>{title}</h1>;
  if (edited.text === undefined) {
    const open = () => {
      setOpened(true);
      edited.open();
    };
    return (
      <h1 className={styles.title} data-mark={mark}>
        <PlainButton
          ref={edited.opener}
          className={styles.value}
          title="Click to rename"
          onClick={open}
        >
          {title}
        </PlainButton>
      </h1>
    );
  }

  const save = async () => {
    const written = normalizeTitle(edited.text ?? "");
    edited.close();
    if (!edited.isChanged || written === "" || written === title) return;
    if (!(await onSave(written))) edited.keep(written);
  };
  return (
    <input
      aria-label="Issue title"
      className={`${styles.title} ${styles.field}`}
      maxLength={MAX_TITLE}
      value={edited.text}
      // A title that was left half written takes no keys before somebody asks for it.
      ref={isOpened ? selectAll : undefined}
      onChange={(event) => edited.write(event.target.value)}
      onBlur={({ target }) => {
        if (isLeft(target)) void save();
      }}
      onKeyDown={(event) => {
        if (isComposing(event)) return;
        if (event.key !== "Enter" && event.key !== "Escape") return;
        event.preventDefault();
        event.stopPropagation();
        if (event.key === "Enter") void save();
        else edited.close();
      }}
    />
  );
}

function selectAll(field: HTMLInputElement | null): void {
  field?.focus();
  field?.select();
}

/** On one line, with single spaces. */
const normalizeTitle = (text: string) => text.replaceAll(/\s+/g, " ").trim();
