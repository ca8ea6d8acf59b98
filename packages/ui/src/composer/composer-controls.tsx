import {
  ATTACHMENT_IMAGE_TYPES,
  ATTACHMENT_TEXT_EXTENSIONS,
} from "@quillmere/session-runtime/attachments.ts";
import { ArrowUp, Mic, Paperclip } from "lucide-react";
import { type ReactNode, useRef } from "react";
import { PrimaryButton } from "../controls/button.tsx";
import { IconButton } from "../controls/icon-button.tsx";
import styles from "./composer.module.css";
import type { Dictation } from "./use-dictation.ts";

/** What the file picker offers. */
const ACCEPT = [
  ...ATTACHMENT_IMAGE_TYPES.keys(),
  ...new Set(ATTACHMENT_IMAGE_TYPES.values()),
  ".pdf",
  "application/pdf",
  ...ATTACHMENT_TEXT_EXTENSIONS,
  "text/*",
].join(",");

export interface ComposerControlsProps {
  /** Gets the files picked. Left out where none can be attached. */
  attach?: (files: File[]) => void;
  dictation: Dictation;
  onDictate: () => void;
  trailing?: ReactNode;
  isDisabled: boolean;
  send?: {
    /** In place of the arrow. */
    label?: string;
    /** Set while a message is on its way. */
    sendingLabel?: string;
    title?: string;
    isOff: boolean;
    onSend: () => void;
  };
}

export function ComposerControls(props: ComposerControlsProps) {
  const { attach, dictation, onDictate, trailing, isDisabled, send } = props;
  const { available, listening, description = "Dictate" } = dictation;
  const picker = useRef<HTMLInputElement>(null);
  return (
    <div className={styles.controls}>
      {attach && (
        <>
          <input
            ref={picker}
            type="file"
            multiple
            hidden
            accept={ACCEPT}
            onChange={({ target }) => {
              attach([...(target.files ?? [])]);
              // Else the same file could not be picked again.
              target.value = "";
            }}
          />
          <IconButton
            label="Attach files"
            title="Attach images, PDFs or text files (or drop or paste them)"
            disabled={isDisabled}
            onClick={() => picker.current?.click()}
          >
            <Paperclip size={15} />
          </IconButton>
        </>
      )}
      {available && (
        <IconButton
          label={listening ? "Stop dictation" : "Dictate"}
          title={listening ? "Stop dictation (Esc)" : description}
          pressed={listening}
          disabled={isDisabled}
          // The system types into the field that has the focus.
          onMouseDown={(event) => event.preventDefault()}
          onClick={onDictate}
        >
          <Mic size={15} />
        </IconButton>
      )}
      {trailing}
      {send &&
        (send.label ? (
          <PrimaryButton
            className={styles.send}
            title={send.title}
            disabled={send.isOff}
            onClick={send.onSend}
          >
            {send.sendingLabel ?? send.label}
          </PrimaryButton>
        ) : (
          <IconButton
            className={styles.send}
            label="Send"
            title={send.title}
            disabled={send.isOff}
            onClick={send.onSend}
          >
            <ArrowUp size={15} />
          </IconButton>
        ))}
    </div>
  );
}
