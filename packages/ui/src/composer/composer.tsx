import {
  type AttachmentRef,
  composeMessage,
} from "@quillmere/session-runtime/attachment-markers.ts";
import { cannotTake } from "@quillmere/session-runtime/harness-attachments.ts";
import type { SlashMenuEntry } from "@quillmere/session-runtime/slash-menu.ts";
import {
  type ClipboardEvent,
  type ComponentProps,
  type KeyboardEvent,
  type ReactNode,
  type Ref,
  useId,
  useImperativeHandle,
  useRef,
  useState,
} from "react";
import { ipcSentence } from "../errors/sentence.ts";
import { focusReturn } from "../keyboard/focus-return.ts";
import { isComposing, leaveField } from "../keyboard/typing.ts";
import { showWhole } from "../screen/show-whole.ts";
import { AttachmentTray } from "./attachment-tray.tsx";
import styles from "./composer.module.css";
import { ComposerControls } from "./composer-controls.tsx";
import { withoutSent } from "./drafts.ts";
import type { Edit } from "./shown-drafts.ts";
import { SlashMenu, slashRowId } from "./slash-menu.tsx";
import { hasFilesOnly, isLongPaste, nextName, pastedFilesOf, TEXT_ONLY } from "./transfer.ts";
import { type AttachTarget, useAttachments } from "./use-attachments.ts";
import { useCaretAtEnd } from "./use-caret-at-end.ts";
import { type DictationEngine, useDictation } from "./use-dictation.ts";
import { useDraft } from "./use-draft.ts";
import { useFileDrop } from "./use-file-drop.ts";
import { useSending } from "./use-sending.ts";
import { useSlashMenu } from "./use-slash-menu.ts";

export interface ComposerSendInput {
  /** The words, trimmed. */
  text: string;
  /** The words and a marker for each attachment. */
  message: string;
  attachments: readonly AttachmentRef[];
}

export interface ComposerHandle {
  focus(): void;
  setText(text: string): void;
  send(): void;
  /** The message as it would go out now. */
  composed(): string;
  /** An attachment is still being saved. */
  readonly saving: boolean;
  readonly textarea: HTMLTextAreaElement | null;
}

export interface ComposerProps {
  /**
   * Done once the message stands; fails with the sentence to show. "refused" keeps words and files where
   * the host says why.
   */
  onSend: (input: ComposerSendInput) => Promise<unknown>;
  /** Given, the text is the host's. */
  value?: string;
  onValueChange?: (text: string) => void;
  placeholder?: string;
  ariaLabel?: string;
  /** Why nothing can be written here. Words that stand there already can be gone on with. */
  disabledReason?: string;
  /** The place whose half-written text this is. */
  draftKey?: string;
  attach?: AttachTarget;
  dictation?: DictationEngine;
  /** The agent that will read the message. */
  harness?: string;
  slashCommands?: readonly SlashMenuEntry[];
  /** Sees each key first, and answers whether it took it. */
  onKeyDown?: (event: KeyboardEvent<HTMLTextAreaElement>) => boolean;
  onTyping?: () => void;
  /** "tall": six lines, with the buttons below them. */
  size?: "compact" | "tall";
  submit?: "enter" | "mod+enter";
  /** The words stay after they were sent; their draft goes. */
  keepTextOnSend?: boolean;
  /** Why nothing can be sent for now. */
  sendBlocked?: string;
  sendLabel?: string;
  sendingLabel?: string;
  hideSend?: boolean;
  maxLength?: number;
  autoFocus?: boolean;
  inputProps?: ComponentProps<"textarea">;
  handleRef?: Ref<ComposerHandle>;
  above?: ReactNode;
  corner?: ReactNode;
  toolbar?: ReactNode;
  trailing?: ReactNode;
  hint?: ReactNode;
  footerEnd?: ReactNode;
}

/** The box in which every message is written. */
export function Composer(props: ComposerProps) {
  const { onSend, value, draftKey, attach, harness, slashCommands = [], size = "compact" } = props;
  const { disabledReason, sendBlocked, submit = "enter" } = props;
  const menuId = useId();
  const textarea = useRef<HTMLTextAreaElement>(null);
  const [draft, writeDraft, forgetDraft] = useDraft(value === undefined ? draftKey : undefined);
  const text = value ?? draft;
  const latestText = useRef(text);
  latestText.current = text;
  const [sendError, setSendError] = useState<string>();
  const longPastes = useRef(0);
  const isDisabled = Boolean(disabledReason);

  const attachments = useAttachments(attach, draftKey);
  const drop = useFileDrop(attach !== undefined && !isDisabled, (files) => {
    attachments.add(files, "drop");
    textarea.current?.focus();
  });

  const setText = (edit: Edit) => {
    if (value === undefined) writeDraft(edit);
    latestText.current = typeof edit === "string" ? edit : edit(latestText.current);
    props.onValueChange?.(latestText.current);
  };
  const edit = (next: string) => {
    setText(next);
    props.onTyping?.();
  };
  const dictation = useDictation(props.dictation, (words) =>
    edit(withSpoken(text, words, textarea.current)),
  );

  const sending = useSending(draftKey, {
    onSent: (sent) => {
      if (props.keepTextOnSend) forgetDraft();
      else setText((latest) => withoutSent(latest, sent.text));
      attachments.removeSent(sent.attachments ?? []);
    },
    onRefused: (failure) => setSendError(ipcSentence(failure, "Could not send. Try again.")),
  });
  const canSend = (words: string) =>
    !isDisabled &&
    !sending.isSending &&
    !attachments.saving &&
    !sendBlocked &&
    (words.trim() !== "" || attachments.ready.length > 0);

  const send = async (sentText = text) => {
    if (!canSend(sentText)) return;
    dictation.stop();
    setSendError(undefined);
    const { items, ready } = attachments;
    const message = composeMessage(sentText, ready);
    const answer = onSend({ text: sentText.trim(), message, attachments: ready });
    textarea.current?.focus();
    const focusBack = focusReturn();
    await sending.send({ text: sentText, attachments: items }, answer);
    focusBack();
  };

  const menu = useSlashMenu({
    entries: slashCommands,
    text,
    write: edit,
    send: (command) => void send(command),
  });

  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    if (props.onKeyDown?.(event)) return;
    if (menu.takes(event)) {
      event.preventDefault();
      event.stopPropagation();
      return;
    }
    if (isComposing(event)) return;
    const isHeld = event.metaKey || event.ctrlKey;
    if (event.key === "Enter" && !event.shiftKey && (submit === "enter" || isHeld)) {
      event.preventDefault();
      void send();
    } else if (event.key === "Escape") {
      event.preventDefault();
      event.stopPropagation();
      if (dictation.listening) dictation.stop();
      else leaveField(event.currentTarget);
    }
  };

  const onPaste = (event: ClipboardEvent) => {
    if (!attach) {
      if (hasFilesOnly(event.clipboardData)) setSendError(TEXT_ONLY);
      return;
    }
    const files = pastedFilesOf(event.clipboardData);
    const pasted = event.clipboardData.getData("text/plain");
    if (files.length === 0 && !isLongPaste(pasted)) return;
    event.preventDefault();
    if (files.length > 0) {
      attachments.add(files, "paste");
      return;
    }
    const name = nextName(longPastes, (place) => `pasted-text-${place}.txt`, attachments.items);
    attachments.add([new File([pasted], name, { type: "text/plain" })], "paste");
  };

  useCaretAtEnd(textarea);

  useImperativeHandle(props.handleRef, () => ({
    focus: () => textarea.current?.focus(),
    setText: edit,
    send: () => void send(),
    composed: () => composeMessage(text, attachments.ready),
    saving: attachments.saving,
    textarea: textarea.current,
  }));

  const kinds = new Set(attachments.items.map(({ kind }) => kind));
  const failed = attachments.items.find(({ status }) => status === "failed")?.error;
  const status = sendError ?? dictation.error ?? attachments.notice ?? failed;
  const harnessLines = [...kinds].flatMap((kind) => cannotTake(harness, kind) ?? []).join(" ");
  const told = harnessLines || (text !== "" && disabledReason) || props.hint;
  const controls = (
    <ComposerControls
      attach={attach && ((files) => attachments.add(files))}
      dictation={dictation}
      onDictate={() => {
        textarea.current?.focus();
        dictation.toggle();
      }}
      trailing={props.trailing}
      isDisabled={isDisabled}
      send={
        props.hideSend
          ? undefined
          : {
              label: props.sendLabel,
              sendingLabel: sending.isSending ? (props.sendingLabel ?? props.sendLabel) : undefined,
              title: sendBlocked,
              isOff: !canSend(text),
              onSend: () => void send(),
            }
      }
    />
  );
  return (
    <div className={styles.composer} data-size={size} {...drop.handlers}>
      {props.above}
      {menu.rows.length > 0 && (
        <SlashMenu id={menuId} rows={menu.rows} selected={menu.selected} onTake={menu.complete} />
      )}
      <div className={styles.box}>
        <AttachmentTray
          items={attachments.items}
          previews={attachments.previews}
          onRemove={attachments.remove}
        />
        <div className={styles.line}>
          {props.corner}
          <textarea
            ref={textarea}
            rows={1}
            className={styles.text}
            aria-label={props.ariaLabel}
            aria-controls={menu.rows.length > 0 ? menuId : undefined}
            aria-activedescendant={
              menu.rows.length > 0 ? slashRowId(menuId, menu.selected) : undefined
            }
            placeholder={disabledReason || (dictation.listening ? "Listening" : props.placeholder)}
            disabled={isDisabled && text === ""}
            maxLength={props.maxLength}
            value={text}
            onChange={(event) => edit(event.target.value)}
            onKeyDown={onKeyDown}
            onPaste={onPaste}
            {...(props.autoFocus && { autoFocus: true })}
            {...props.inputProps}
          />
          {size === "compact" && controls}
        </div>
        {dictation.partial && <p className={styles.partial}>{dictation.partial}</p>}
        {(props.toolbar || size === "tall") && (
          <div className={styles.foot}>
            <div className={styles.toolbar}>{props.toolbar}</div>
            {size === "tall" && controls}
          </div>
        )}
        {drop.isOver && <div className={styles.drop}>Drop files to attach</div>}
      </div>
      {(status || told || props.footerEnd) && (
        <div className={styles.status}>
          {status ? (
            <p ref={showWhole} role="alert">
              {status}
            </p>
          ) : (
            <div>{told}</div>
          )}
          {props.footerEnd}
        </div>
      )}
    </div>
  );
}

/** Spoken words go in where the caret stands, or at the end. */
function withSpoken(text: string, words: string, field: HTMLTextAreaElement | null): string {
  const isFocused = field !== null && document.activeElement === field;
  const [start, end] = isFocused
    ? [field.selectionStart, field.selectionEnd]
    : [text.length, text.length];
  const before = text.slice(0, start);
  const gap = before !== "" && !/\s$/.test(before) ? " " : "";
  return before + gap + words + text.slice(end);
}
