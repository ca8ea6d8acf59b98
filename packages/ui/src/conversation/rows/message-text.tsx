import { splitTeamContext, type TeamContextSection } from "@quillmere/brief/split.ts";
import type { MentionReader } from "@quillmere/mentions/layout.ts";
import { plural } from "@quillmere/schema/words.ts";
import { stripAttachments } from "@quillmere/session-runtime/attachment-markers.ts";
import { useMemo, useState } from "react";
import { MessageAttachments } from "../../composer/message-attachments.tsx";
import { PlainButton } from "../../controls/plain-button.tsx";
import { GFM, Markdown } from "../../markdown/markdown.tsx";
import { MessageMarkdown } from "../../markdown/message-markdown.tsx";
import { asTyped } from "../../markdown/typed-text.ts";
import styles from "./timeline-row.module.css";

const TYPED = [...GFM, asTyped];
const LONG_TEXT = 700;
const LONG_LINES = 10;

export interface ChatTextProps {
  text: string;
  mentions: unknown;
  reader: MentionReader;
}

/** What a person wrote to the agent, with its files and what their team added to it. */
export function ChatText({ text, mentions, reader }: ChatTextProps) {
  const hasMentions = Array.isArray(mentions) && mentions.length > 0;
  const { own, team } = useMemo(() => {
    const words = stripAttachments(text);
    // The places of mentions count the text as it was sent.
    return hasMentions ? { own: words, team: [] } : splitTeamContext(words);
  }, [text, hasMentions]);
  return (
    <>
      <MessageMarkdown typed text={own} mentions={mentions} reader={reader} />
      <MessageAttachments text={text} />
      <TeamContext sections={team} />
    </>
  );
}

/** What a person typed in the terminal. A long text shows its beginning. */
export function ClampedText({ text }: { text: string }) {
  const [isWhole, setWhole] = useState(false);
  const { own, team } = useMemo(() => splitTeamContext(stripAttachments(text)), [text]);
  const isLong = own.length > LONG_TEXT || own.split("\n").length > LONG_LINES;
  return (
    <>
      <div className={isLong && !isWhole ? styles.clamped : undefined}>
        <Markdown keepsLines text={own} plugins={TYPED} />
      </div>
      {isLong && (
        <PlainButton className={styles.more} onClick={() => setWhole(!isWhole)}>
          {isWhole ? "Show less" : "Show full message"}
        </PlainButton>
      )}
      <MessageAttachments text={text} />
      <TeamContext sections={team} />
    </>
  );
}

function TeamContext({ sections }: { sections: readonly TeamContextSection[] }) {
  const [isOpen, setOpen] = useState(false);
  if (sections.length === 0) return null;
  const lines = plural(
    sections.reduce((sum, section) => sum + section.lines.length, 0),
    "line",
  );
  return (
    <div className={styles.context}>
      <PlainButton aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        {isOpen ? "Hide" : "Show"} context from the team ({lines}), added by Quillmere
      </PlainButton>
      {isOpen &&
        sections.map(({ heading, lines: texts }) => (
          <section key={heading}>
            <h4>{heading}</h4>
            <ul>
              {texts.map((line) => (
                <li key={line}>{line}</li>
              ))}
            </ul>
          </section>
        ))}
    </div>
  );
}
