import type { WendrelRef } from "@quillmere/schema/assistant.ts";
import { refKey } from "@quillmere/schema/object-tokens.ts";
import { type ComponentProps, createContext, useContext } from "react";
import { shortSha } from "../format/text.ts";
import { TextLink } from "../markdown/elements.tsx";
import styles from "./answer-chips.module.css";
import { type AnswerChip, CHIP_HREF } from "./answer-text.ts";
import { RefAnchor, RefDetails } from "./ref-anchor.tsx";
import { RefMark } from "./ref-mark.tsx";

interface AnswerChips {
  chips: readonly AnswerChip[];
  /** The place of each source in the list below, from 1. */
  numbers: ReadonlyMap<string, number>;
  replyId: number;
  /** Shows a source in the list. */
  onMarker: (source: number) => void;
}

/** What the chips in one answer stand for. */
export const AnswerChipsContext = createContext<AnswerChips | undefined>(undefined);

export const sourceAnchor = (replyId: number, source: number): string =>
  `wendrel-source-${replyId}-${source}`;

/** The links of every answer: those to cited objects are chips. */
export const ANSWER_COMPONENTS = {
  a: ({ href = "", children }: Pick<ComponentProps<"a">, "href" | "children">) =>
    href.startsWith(CHIP_HREF) ? (
      <InlineRef index={Number(href.slice(CHIP_HREF.length))} />
    ) : (
      <TextLink href={href}>{children}</TextLink>
    ),
};

function InlineRef({ index }: { index: number }) {
  const answer = useContext(AnswerChipsContext);
  const chip = answer?.chips[index];
  if (!chip) return null;
  const { ref, label } = chip;
  const [firstWord = ""] = label.split(" ", 1);
  const source = answer.numbers.get(refKey(ref));
  const anchor = source && sourceAnchor(answer.replyId, source);
  return (
    <>
      <RefDetails of={ref}>
        <RefAnchor of={ref} className={styles.ref} data-id={isOwnId(ref, label) || undefined}>
          <span className={styles.start}>
            <RefMark of={ref} />
            {firstWord}
          </span>
          {label.slice(firstWord.length)}
        </RefAnchor>
      </RefDetails>
      {anchor && (
        <a
          href={`#${anchor}`}
          className={styles.number}
          aria-label={`Source ${source}`}
          onClick={(event) => {
            event.preventDefault();
            answer.onMarker(source);
          }}
        >
          {source}
        </a>
      )}
    </>
  );
}

const isOwnId = ({ kind, id }: WendrelRef, label: string) =>
  (kind === "issue" && label === id) || (kind === "commit" && label === shortSha(id));
