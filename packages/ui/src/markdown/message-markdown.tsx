import {
  layoutMentions,
  type MentionReader,
  unplacedSentence,
} from "@quillmere/mentions/layout.ts";
import { type ReactNode, useMemo } from "react";
import { markMentions } from "./mark-mentions.ts";
import { GFM, Markdown } from "./markdown.tsx";
import styles from "./message-markdown.module.css";
import { asTyped } from "./typed-text.ts";

export interface MessageMarkdownProps {
  text: string;
  /** The list stored with the message, as it is. */
  mentions: unknown;
  reader: MentionReader;
  className?: string;
  /** A person typed it. */
  typed?: boolean;
}

const COMPONENTS = { "mention-ref": MentionMark };

/** A message with its stored mentions marked in place; the rest of them are named below. */
export function MessageMarkdown(props: MessageMarkdownProps) {
  const { text, mentions, reader, className, typed = false } = props;
  const { meId, nameOf } = reader;
  const { placed, unplaced } = useMemo(
    () => layoutMentions(text, mentions, { meId, nameOf }),
    [text, mentions, meId, nameOf],
  );
  const plugins = useMemo(() => {
    const marks: (typeof GFM)[number] = [markMentions, { placed }];
    return typed ? [...GFM, marks, asTyped] : [...GFM, marks];
  }, [placed, typed]);
  const sentence = unplacedSentence(unplaced);
  return (
    <>
      <Markdown
        keepsLines
        text={text}
        className={className}
        plugins={plugins}
        components={COMPONENTS}
      />
      {sentence && (
        <p
          className={styles.unplaced}
          data-you={unplaced.some(({ tone }) => tone === "you") || undefined}
        >
          {sentence}
        </p>
      )}
    </>
  );
}

interface MentionMarkProps {
  tone?: string;
  name?: string;
  children?: ReactNode;
}

function MentionMark({ tone = "person", name, children }: MentionMarkProps) {
  return (
    <span className={styles.mention} data-tone={tone} title={mentionTitle(tone, name)}>
      {children}
    </span>
  );
}

/** No mark says that somebody was told: that is the inbox's to state. */
function mentionTitle(tone: string, name: string | undefined): string {
  if (tone === "you") return "Mentions you";
  if (tone !== "agent") return `Mentions ${name || "a teammate"}`;
  return `${name || "An agent"} is an agent. A mention doesn't reach it through an inbox.`;
}
