import type { WendrelRef } from "@quillmere/schema/assistant.ts";
import { refKey } from "@quillmere/schema/object-tokens.ts";
import { memo, useMemo, useState } from "react";
import { GrowingMarkdown } from "../markdown/growing-markdown.tsx";
import { Markdown } from "../markdown/markdown.tsx";
import { AgentGlyph } from "../marks/agent.tsx";
import { ActionsProvider, type WendrelActions } from "./actions.ts";
import { ActivityLive, ActivitySummary } from "./activity-line.tsx";
import styles from "./answer.module.css";
import { ANSWER_COMPONENTS, AnswerChipsContext, sourceAnchor } from "./answer-chips.tsx";
import { answerMarkdown, rankedSources } from "./answer-text.ts";
import { Proposals, type ProposalsProps } from "./proposals.tsx";
import { budgetLine, type WendrelReply } from "./reply.ts";
import { FIRST_SOURCES, Sources } from "./sources.tsx";

export interface WendrelAnswerProps
  extends Pick<ProposalsProps, "decisions" | "nameOf" | "onDecided"> {
  reply: WendrelReply;
  /** The objects that the answer may cite: those of the whole conversation. */
  refs: readonly WendrelRef[];
  threadId?: string;
  actions: WendrelActions;
}

/** A question with its answer: being written, just finished or of a past conversation. */
export const WendrelAnswer = memo(function WendrelAnswer(props: WendrelAnswerProps) {
  const { reply, refs, threadId, actions, ...proposals } = props;
  const { id, question, text, steps, error, streaming, budget } = reply;
  const isWorking = streaming && (text === "" || steps.some(({ status }) => status === "running"));
  return (
    <>
      {question && <p className={styles.question}>{question}</p>}
      <article className={styles.reply} aria-busy={streaming}>
        <AgentGlyph agent="wendrel" size={26} className={styles.mark} />
        <header className={styles.by}>
          <b>Wendrel</b>
          {!streaming && <ActivitySummary steps={steps} />}
          {budget && <span className={styles.budget}>{budgetLine(budget)}</span>}
          {isWorking && <ActivityLive steps={steps} />}
        </header>
        <Cited replyId={id} text={text} refs={refs} isStreaming={streaming}>
          {error && (
            <p role="alert" className={styles.error}>
              {error}
            </p>
          )}
          {threadId && reply.proposals.length > 0 && (
            <ActionsProvider value={actions}>
              <Proposals {...proposals} threadId={threadId} proposals={reply.proposals} />
            </ActionsProvider>
          )}
        </Cited>
      </article>
    </>
  );
});

interface CitedProps {
  replyId: number;
  text: string;
  refs: readonly WendrelRef[];
  isStreaming: boolean;
  /** Stands between the words and their sources. */
  children: React.ReactNode;
}

/** The words of an answer, with what they rest on below. */
function Cited({ replyId, text, refs, isStreaming, children }: CitedProps) {
  const [isExpanded, setExpanded] = useState(false);
  const [flash, setFlash] = useState<number>();
  const { markdown, chips } = useMemo(
    () => answerMarkdown(text, refs, isStreaming),
    [text, refs, isStreaming],
  );
  const sources = useMemo(
    () => (isStreaming ? [] : rankedSources(text, refs)),
    [text, refs, isStreaming],
  );
  const cited = useMemo(() => {
    const showSource = (source: number) => {
      if (source > FIRST_SOURCES) setExpanded(true);
      // The highlight starts over: else a second click on the same source would show nothing.
      setFlash(undefined);
      requestAnimationFrame(() => {
        setFlash(source);
        const chip = document.getElementById(sourceAnchor(replyId, source));
        chip?.scrollIntoView({ block: "nearest", behavior: "smooth" });
        chip?.focus({ preventScroll: true });
      });
    };
    const numbers = new Map(sources.map((source, place) => [refKey(source), place + 1]));
    return { chips, numbers, replyId, onMarker: showSource };
  }, [chips, sources, replyId]);
  const Text = isStreaming ? GrowingMarkdown : Markdown;
  return (
    <>
      {markdown.trim() !== "" && (
        <AnswerChipsContext value={cited}>
          <Text keepsLines text={markdown} components={ANSWER_COMPONENTS} />
        </AnswerChipsContext>
      )}
      {children}
      <Sources
        sources={sources}
        replyId={replyId}
        isExpanded={isExpanded}
        flash={flash}
        onExpand={setExpanded}
      />
    </>
  );
}
