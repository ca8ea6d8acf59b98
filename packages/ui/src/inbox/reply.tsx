import type { InboxRow } from "@quillmere/schema/inbox.ts";
import { type RefObject, useId, useState } from "react";
import { useCaretAtEnd } from "../composer/use-caret-at-end.ts";
import { useMessage } from "../composer/use-message.ts";
import { SecondaryButton } from "../controls/button.tsx";
import { TextArea } from "../controls/field.tsx";
import { Shortcut } from "../keyboard/shortcut.tsx";
import { isComposing, isEnter } from "../keyboard/typing.ts";
import type { InboxWrites } from "./inbox-writes.ts";
import { focusOpenRow } from "./open-row.ts";
import styles from "./reply.module.css";
import { type TellLate, useRefusal } from "./use-refusal.ts";

interface ReplyPlace {
  /** "on FER-131", "in the session" */
  where: string;
  placeholder: string;
  send: (text: string) => Promise<void>;
}

export interface ReplyProps {
  row: InboxRow;
  actor: string | undefined;
  writes: InboxWrites;
  field: RefObject<HTMLTextAreaElement | null>;
  onLateRefusal: TellLate;
}

/** Answers in place, where that makes sense. */
export function Reply({ row, actor, writes, ...rest }: ReplyProps) {
  const place = replyPlace(row, writes);
  if (!place) return null;
  const to = actor && row.kind !== "item_status" ? ` to ${actor}` : "";
  return <ReplyForm place={place} label={`Reply ${place.where}${to}`} rowKey={row.key} {...rest} />;
}

const ON_ISSUE = new Set(["comment", "item_assigned", "item_status"]);
const IN_SESSION = new Set(["session_mention", "session_message"]);

function replyPlace(
  { kind, item, session }: InboxRow,
  writes: InboxWrites,
): ReplyPlace | undefined {
  if (item && ON_ISSUE.has(kind)) {
    if (item.kind === "ticket") return undefined;
    return {
      where: `on ${item.ref}`,
      placeholder: "Write a comment",
      send: (text) => writes.comment(item.entityId, text),
    };
  }
  if (!session || !IN_SESSION.has(kind)) return undefined;
  return {
    where: "in the session",
    placeholder: "Write to the people in this session",
    send: (text) => writes.messageSession(session.sessionId, text),
  };
}

interface ReplyFormProps extends Pick<ReplyProps, "field" | "onLateRefusal"> {
  place: ReplyPlace;
  label: string;
  rowKey: string;
}

function ReplyForm({ place, label, rowKey, field, onLateRefusal }: ReplyFormProps) {
  const id = useId();
  const [isSent, setSent] = useState(false);
  const { error, refuse, clear } = useRefusal(onLateRefusal);
  const { text, setText, isSending, send } = useMessage(`inbox:${rowKey}`, {
    onSent: () => setSent(true),
    onRefused: refuse,
  });
  useCaretAtEnd(field);
  const reply = () => {
    const words = text.trim();
    if (words === "" || isSending) return;
    setSent(false);
    clear();
    void send(place.send(words));
  };
  return (
    <div className={styles.reply}>
      <label htmlFor={id}>{label}</label>
      <TextArea
        id={id}
        ref={field}
        rows={3}
        maxLength={4000}
        placeholder={place.placeholder}
        value={text}
        error={error}
        readOnly={isSending}
        onValueChange={setText}
        onKeyDown={(event) => {
          if (event.key === "Escape" && !isComposing(event)) {
            event.preventDefault();
            focusOpenRow();
          }
          if (!isEnter(event) || !(event.metaKey || event.ctrlKey)) return;
          event.preventDefault();
          reply();
        }}
      />
      <div className={styles.foot}>
        <SecondaryButton disabled={isSending || text.trim() === ""} onClick={reply}>
          {isSending ? "Sending…" : "Send"}
        </SecondaryButton>
        {isSent && <output>Sent {place.where}.</output>}
      </div>
      <p className={styles.hint}>
        <Shortcut combo="mod+enter" /> to send · R to reply
      </p>
    </div>
  );
}
