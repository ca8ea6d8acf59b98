import { type ReactNode, useState } from "react";
import { useKeptText } from "../composer/use-kept-text.ts";
import { KeyCap } from "../controls/key-cap.tsx";
import { PlainButton } from "../controls/plain-button.tsx";
import { isComposing, isLeft } from "../keyboard/typing.ts";
import { Markdown } from "../markdown/markdown.tsx";
import styles from "./issue-description.module.css";

const MAX_DESCRIPTION = 20_000;

export interface IssueDescriptionProps {
  /** Markdown. */
  description: string | null;
  editable: boolean;
  /** Stands where a description that cannot be edited is missing. */
  empty: ReactNode;
  /** The place of a half-written description. */
  draftKey: string;
  /** Answers why it was refused; nothing once it is saved. `seen` is the text that it replaces. */
  onSave: (description: string, seen: string) => Promise<string | undefined>;
}

/** What an issue is about. A press turns it into a field, and leaving the field saves. */
export function IssueDescription(props: IssueDescriptionProps) {
  const { description, editable, empty, draftKey, onSave } = props;
  const edited = useKeptText(draftKey, description ?? "");
  const [isOpened, setOpened] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  const open = () => {
    setOpened(true);
    setError(undefined);
    edited.open();
  };

  if (!editable) {
    return description ? <Markdown text={description} /> : <p className={styles.empty}>{empty}</p>;
  }
  if (edited.text === undefined) {
    if (!description) {
      return (
        <PlainButton ref={edited.opener} className={styles.add} onClick={open}>
          Add a description
        </PlainButton>
      );
    }
    return (
      // biome-ignore lint/a11y/noStaticElementInteractions: its links are to be pressed too
      // biome-ignore lint/a11y/useKeyWithClickEvents: the button below does it for the keyboard
      <div
        className={styles.value}
        title="Click to edit the description"
        onClick={(event) => {
          if (!isLink(event.target) && !isSelecting()) open();
        }}
      >
        <Markdown text={description} />
        <PlainButton ref={edited.opener} className={styles.edit} onClick={open}>
          Edit the description
        </PlainButton>
      </div>
    );
  }

  // After a refusal the person sees what somebody else wrote meanwhile.
  const seen = error === undefined ? edited.began : (description ?? "");
  // What was left half written may be older than the description.
  const isOld = !isOpened && seen !== "";
  const isReplacing = !isBusy && edited.isChanged && (isOld || seen !== edited.began);
  const finish = async (field: HTMLTextAreaElement) => {
    if (isBusy) return;
    if (edited.isChanged) {
      setBusy(true);
      const refusal = await onSave(edited.text?.trim() ?? "", seen);
      setBusy(false);
      setError(refusal);
      if (refusal !== undefined) {
        // Who has not gone elsewhere goes on writing.
        if (document.activeElement === document.body) field.focus();
        return;
      }
    }
    edited.close();
  };
  return (
    <div className={styles.editor}>
      {isReplacing && <Markdown text={seen} className={styles.theirs} />}
      <textarea
        aria-label="Issue description"
        className={styles.field}
        placeholder="Add a description. Markdown works."
        maxLength={MAX_DESCRIPTION}
        readOnly={isBusy}
        value={edited.text}
        ref={isOpened ? focusEnd : undefined}
        onChange={(event) => edited.write(event.target.value)}
        onBlur={({ target }) => {
          // Only who says so writes over somebody else's words.
          if (isLeft(target) && !isReplacing) void finish(target);
        }}
        onKeyDown={(event) => {
          if (isComposing(event)) return;
          const isSave = event.key === "Enter" && (event.metaKey || event.ctrlKey);
          if (!isSave && event.key !== "Escape") return;
          event.preventDefault();
          event.stopPropagation();
          if (isSave) void finish(event.currentTarget);
          else if (!isBusy) {
            setError(undefined);
            edited.close();
          }
        }}
      />
      {error ? (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      ) : (
        <p className={styles.hint}>
          <KeyCap combo="mod+enter" /> to save, <KeyCap combo="esc" /> to cancel
          {isReplacing && ". Saving puts yours in place of the text above."}
        </p>
      )}
    </div>
  );
}

function focusEnd(field: HTMLTextAreaElement | null): void {
  field?.focus();
  field?.setSelectionRange(field.value.length, field.value.length);
}

const isLink = (target: EventTarget) => target instanceof Element && target.closest("a") !== null;

/** Who marks words to copy them does not want to edit. */
const isSelecting = () => getSelection()?.isCollapsed === false;
