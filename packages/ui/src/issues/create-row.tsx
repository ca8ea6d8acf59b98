/*
 * Draws the line in which a new issue is typed and sends it on Enter. The text lives in a message
 * store under a key for its place, which also tracks whether a send is under way. A successful
 * create is turned into a full list row and handed to the caller; a refusal becomes the error
 * beside the field.
 */
import type { IssueRow } from "@quillmere/schema/procedures/issues.ts";
import { sentenceOf } from "@quillmere/schema/words.ts";
import { type RefObject, useLayoutEffect, useState } from "react";
import { useMessage } from "../composer/use-message.ts";
import { KeyCap } from "../controls/key-cap.tsx";
import { PriorityIcon } from "../controls/priority-icon.tsx";
import { StatusIcon } from "../controls/status-icon.tsx";
import { isComposing, isEnter } from "../keyboard/typing.ts";
import { useIsShown } from "../screen/use-is-shown.ts";
import styles from "./create-row.module.css";
import type { IssueWrites, NewIssue } from "./issue-writes.ts";

const MAX_TITLE = 500;

/**
 * Everything in `NewIssue` but the title is passed through to `create` unchanged, so the new issue
 * lands where the line was opened.
 */
export interface CreateRowProps extends Omit<NewIssue, "title"> {
  create: IssueWrites["create"];
  now: number;
  /** Where the title is typed. */
  field: RefObject<HTMLInputElement | null>;
  /** The place of half-written words in this workspace. */
  draftKey: string;
  /** `isAwaited`: the line has not been closed meanwhile. */
  onCreated: (issue: IssueRow, isAwaited: boolean) => void;
}

/**
 * A new issue is a line of the list. Escape takes back what was typed. What was refused, or left for another
 * screen, is there again, to be typed over, when the line is opened next.
 */
export function CreateRow(props: CreateRowProps) {
  const { create, now, field, draftKey, onCreated, ...places } = props;
  const { projectEntityId = "", teamEntityId = "" } = places;
  // Each project and team has its own draft. With draft key "w", project "p" and no team the place
  // is "new-issue:w:p:".
  const place = `new-issue:${draftKey}:${projectEntityId}:${teamEntityId}`;
  const [error, setError] = useState<string>();
  const isShown = useIsShown();
  const message = useMessage(place, {
    onRefused: (refusal) => setError(sentenceOf(refusal)),
  });
  const { text: title, setText: setTitle } = message;
  // Selects a draft that was restored, so that typing replaces it.
  useLayoutEffect(() => field.current?.select(), [field]);
  const submit = () => {
    const issue = { title: title.trim(), ...places };
    // Pressing Enter again during a send would otherwise create the issue twice.
    if (issue.title === "" || message.isSending) return;
    setError(undefined);
    // `isShown` is read when the answer arrives, not when Enter is pressed, since the line may be
    // closed in between. A refusal skips this step and reaches `onRefused` through the send.
    const created = create(issue).then((made) =>
      onCreated(createdRow(made, issue, now), isShown.current),
    );
    void message.send(created);
  };
  return (
    <div className={styles.row}>
      <PriorityIcon priority="none" />
      <span className={styles.ref}>new</span>
      <StatusIcon category="backlog" />
      <input
        // biome-ignore lint/a11y/noAutofocus: the person has just asked for it
        autoFocus
        ref={field}
        className={styles.title}
        aria-label="New issue title"
        placeholder="Issue title, then Enter"
        maxLength={MAX_TITLE}
        value={title}
        onChange={(event) => setTitle(event.target.value)}
        onKeyDown={(event) => {
          const isGivenUp = event.key === "Escape" && !isComposing(event);
          // After a refusal or during a send the text is kept, so that it can be sent again.
          // Escape that only ends an input method's composition clears nothing.
          if (isGivenUp && !error && !message.isSending) setTitle("");
          if (!isEnter(event)) return;
          event.preventDefault();
          submit();
        }}
      />
      {error && (
        <span role="alert" className={styles.error} title={error}>
          {error}
        </span>
      )}
      <span className={styles.hint}>
        <KeyCap combo="esc" /> to cancel
      </span>
    </div>
  );
}

function createdRow(
  made: { entityId: string; ref: string },
  { title, projectEntityId, teamEntityId }: NewIssue,
  now: number,
): IssueRow {
  // The answer brings only the id and the ref; the rest is filled in as for a fresh backlog item,
  // so the row can be shown without reading the list again. A missing project or team becomes
  // null.
  return {
    kind: "item",
    ...made,
    title,
    status: "Backlog",
    statusGroup: "open",
    statusCategory: "backlog",
    priority: "none",
    priorityLabel: null,
    labels: [],
    assignee: null,
    url: null,
    provider: null,
    updatedAt: new Date(now).toISOString(),
    writable: true,
    sessionCount: 0,
    projectEntityId: projectEntityId ?? null,
    teamEntityId: teamEntityId ?? null,
  };
}
