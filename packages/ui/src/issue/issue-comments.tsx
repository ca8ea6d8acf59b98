import type { IssueComment } from "@quillmere/schema/procedures/issues.ts";
import type { Principal } from "@quillmere/schema/procedures/principals.ts";
import { sentenceOf } from "@quillmere/schema/words.ts";
import { useCallback, useEffect, useEffectEvent, useRef, useState } from "react";
import { Composer, type ComposerProps } from "../composer/composer.tsx";
import { useFlash } from "../conversation/thread/use-event-focus.ts";
import { RelativeTime } from "../format/time.tsx";
import { trackerName } from "../issues/tracker-name.ts";
import { MessageMarkdown } from "../markdown/message-markdown.tsx";
import { PrincipalAvatar } from "../marks/principal-avatar.tsx";
import styles from "./issue-comments.module.css";

const MAX_COMMENT = 4_000;

export interface CommentListProps {
  /** Shown in this order. */
  comments: readonly IssueComment[];
  people: readonly Principal[];
  meId: string;
  /** The event of a comment to bring into view once. */
  focusEventId?: string;
  /** Reads the comments anew, for one that is not among them yet. */
  onMissing: () => Promise<void>;
  /** Done, whether the comment was there or not. */
  onFocused: () => void;
}

export function CommentList(props: CommentListProps) {
  const { comments, people, meId, focusEventId, onMissing, onFocused } = props;
  const [flashed, flash] = useFlash();
  const list = useRef<HTMLUListElement>(null);
  const asked = useRef<string>(undefined);
  const handled = useRef<string>(undefined);
  const [readFor, setReadFor] = useState<string>();
  const focusOn = useEffectEvent((eventId: string) => {
    if (handled.current === eventId) return;
    const at = comments.findIndex((comment) => comment.eventId === eventId);
    if (at < 0 && readFor !== eventId) {
      if (asked.current !== eventId) void onMissing().then(() => setReadFor(eventId));
      asked.current = eventId;
      return;
    }
    handled.current = eventId;
    if (at >= 0) {
      list.current?.children[at]?.scrollIntoView({ block: "center" });
      flash(eventId);
    }
    onFocused();
  });
  useEffect(() => {
    if (focusEventId) focusOn(focusEventId);
  }, [focusEventId, comments, readFor]);

  const nameOf = useCallback(
    (id: string) => people.find((person) => person.id === id)?.displayName,
    [people],
  );
  if (comments.length === 0) return <p className={styles.none}>No comments yet.</p>;
  return (
    <ul ref={list}>
      {comments.map((comment) => {
        const { commentId, eventId, authorPrincipalId, source } = comment;
        const author = people.find(({ id }) => id === authorPrincipalId);
        const name = author?.displayName || comment.authorName || "Someone";
        return (
          <li
            key={commentId}
            className={styles.comment}
            data-flash={eventId === flashed || undefined}
          >
            <PrincipalAvatar
              kind={author?.kind ?? "human"}
              name={name}
              principalId={authorPrincipalId}
            />
            <div className={styles.words}>
              <p className={styles.about}>
                <b>{name}</b>
                {source && source !== "quillmere" && <span>in {trackerName(source)}</span>}
                <RelativeTime iso={comment.occurredAt} />
              </p>
              <MessageMarkdown
                text={comment.text}
                mentions={comment.mentions}
                reader={{ meId, nameOf }}
              />
            </div>
          </li>
        );
      })}
    </ul>
  );
}

export interface CommentBoxProps {
  /** The place of a half-written comment. */
  draftKey: string;
  /** Fails with the sentence to show. */
  onPost: (text: string) => Promise<void>;
  dictation?: ComposerProps["dictation"];
}

export function CommentBox({ draftKey, onPost, dictation }: CommentBoxProps) {
  const post = async (text: string) => {
    try {
      await onPost(text);
    } catch (refusal) {
      throw new Error(sentenceOf(refusal) || "The comment was not posted.", { cause: refusal });
    }
  };
  return (
    <Composer
      ariaLabel="Comment"
      placeholder="Comment on this issue"
      sendLabel="Comment"
      sendingLabel="Posting"
      maxLength={MAX_COMMENT}
      draftKey={draftKey}
      dictation={dictation}
      onSend={({ text }) => post(text)}
    />
  );
}
