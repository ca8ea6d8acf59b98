import type { WendrelRef } from "@quillmere/schema/assistant.ts";
import { refKey } from "@quillmere/schema/object-tokens.ts";
import { PlainButton } from "../controls/plain-button.tsx";
import { shortSha } from "../format/text.ts";
import { sourceAnchor } from "./answer-chips.tsx";
import { RefAnchor, RefDetails } from "./ref-anchor.tsx";
import { RefMark } from "./ref-mark.tsx";
import styles from "./sources.module.css";

/** The list shows this many until it is opened. */
export const FIRST_SOURCES = 5;

export interface SourcesProps {
  /** The most cited first. */
  sources: readonly WendrelRef[];
  replyId: number;
  isExpanded: boolean;
  onExpand: (isExpanded: boolean) => void;
  /** The number of the source that the person was just led to. */
  flash?: number;
}

/** What an answer rests on. */
export function Sources({ sources, replyId, isExpanded, onExpand, flash }: SourcesProps) {
  const hidden = sources.length - FIRST_SOURCES;
  if (sources.length === 0) return null;
  return (
    <section className={styles.sources} aria-label="Sources">
      <h2>Sources</h2>
      <ol>
        {sources.slice(0, isExpanded ? undefined : FIRST_SOURCES).map((source, place) => (
          <li key={refKey(source)}>
            <RefDetails of={source}>
              <RefAnchor
                of={source}
                id={sourceAnchor(replyId, place + 1)}
                className={styles.source}
                data-flash={flash === place + 1 || undefined}
              >
                <i>{place + 1}</i>
                <RefMark of={source} />
                {source.kind === "commit" && <code>{shortSha(source.id)}</code>}
                <span>{source.label}</span>
              </RefAnchor>
            </RefDetails>
          </li>
        ))}
        {hidden > 0 && (
          <li>
            <PlainButton className={styles.more} onClick={() => onExpand(!isExpanded)}>
              {isExpanded ? "Show fewer" : `${hidden} more ${hidden === 1 ? "source" : "sources"}`}
            </PlainButton>
          </li>
        )}
      </ol>
    </section>
  );
}
