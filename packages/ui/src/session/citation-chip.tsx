import { plural } from "@quillmere/schema/words.ts";
import { useState } from "react";
import { PlainButton } from "../controls/plain-button.tsx";
import { truncate } from "../format/text.ts";
import { UiLink } from "../links/link.tsx";
import { Popover } from "../menus/popover.tsx";
import styles from "./citation-chip.module.css";

const MAX_SNIPPET = 140;

/** One message that a claim rests on. */
export interface CitedSource {
  eventId: string;
  /** What it says; none while that is not loaded. */
  snippet?: string;
  /** The words of a link to it. */
  label?: string;
}

export interface CitationChipProps {
  sources: readonly CitedSource[];
  /** Shows the event in its conversation. */
  onJump?: (eventId: string) => void;
  /** Where the event can be read, when that is another page. */
  hrefFor?: (eventId: string) => string | undefined;
  /** "mark": a raised number, for the lines of a list. */
  variant?: "pill" | "mark";
}

/** How many messages state a claim, and on a press which. */
export function CitationChip({ sources, onJump, hrefFor, variant = "pill" }: CitationChipProps) {
  const [isOpen, setOpen] = useState(false);
  if (sources.length === 0) return null;
  const count = plural(sources.length, "source");
  return (
    <Popover
      label="Sources"
      width={320}
      open={isOpen}
      onOpenChange={setOpen}
      trigger={
        <PlainButton
          className={styles[variant]}
          title="Show the cited events"
          aria-label={variant === "mark" ? count : undefined}
        >
          {variant === "mark" ? sources.length : count}
        </PlainButton>
      }
    >
      <ul className={styles.sources}>
        {sources.map((source) => {
          const { eventId, snippet, label } = source;
          const href = hrefFor?.(eventId);
          const text = snippet
            ? truncate(snippet, MAX_SNIPPET)
            : `event ${eventId.slice(0, 10)}…, in the conversation`;
          return (
            <li key={eventId}>
              {href ? (
                <UiLink href={href} className={styles.source}>
                  {label ?? text}
                </UiLink>
              ) : (
                <PlainButton
                  className={styles.source}
                  data-unread={!snippet}
                  onClick={() => {
                    setOpen(false);
                    onJump?.(eventId);
                  }}
                >
                  {text}
                </PlainButton>
              )}
            </li>
          );
        })}
      </ul>
    </Popover>
  );
}
