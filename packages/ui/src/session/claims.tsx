import type { DistilledClaim } from "@quillmere/schema/distillate.ts";
import { Markdown } from "../markdown/markdown.tsx";
import { CitationChip, type CitationChipProps } from "./citation-chip.tsx";
import styles from "./claims.module.css";
import type { Conclusion } from "./conclusion.ts";

/** How claims lead to the messages that state them. */
export interface ClaimSources {
  /** What a message says, when it is loaded. */
  resolve: (eventId: string) => string | undefined;
  onJump?: (eventId: string) => void;
}

export interface ClaimLineProps extends ClaimSources {
  claim: DistilledClaim;
  variant?: CitationChipProps["variant"];
}

export function ClaimLine({ claim, resolve, onJump, variant = "mark" }: ClaimLineProps) {
  const sources = claim.citations.map((eventId) => ({ eventId, snippet: resolve(eventId) }));
  return (
    <>
      {claim.text}
      <CitationChip sources={sources} onJump={onJump} variant={variant} />
    </>
  );
}

interface ClaimGroupProps extends ClaimSources {
  title: string;
  claims: readonly DistilledClaim[];
  tone?: "warn";
}

export function ClaimGroup({ title, claims, tone, ...sources }: ClaimGroupProps) {
  if (claims.length === 0) return null;
  return (
    <section className={styles.group} data-tone={tone}>
      <h3>{title}</h3>
      <ul>
        {claims.map((claim) => (
          <li key={claim.text}>
            <ClaimLine claim={claim} {...sources} />
          </li>
        ))}
      </ul>
    </section>
  );
}

export interface ConclusionBlockProps extends ClaimSources {
  distillate?: Conclusion;
  /** The last thing said. */
  fallbackText?: string | null;
}

/** What a session came to, or where it stopped. */
export function ConclusionBlock({ distillate, fallbackText, ...sources }: ConclusionBlockProps) {
  if (distillate) {
    const { outcome, decisions, openQuestions, deadEnds } = distillate;
    return (
      <section className={styles.card}>
        <h2 className={styles.heading}>What came of it</h2>
        <p className={styles.outcome}>
          <ClaimLine claim={outcome} variant="pill" {...sources} />
        </p>
        <ClaimGroup title="Decisions made here" claims={decisions} {...sources} />
        <ClaimGroup title="Still open" claims={openQuestions} {...sources} />
        <ClaimGroup
          title="Dead ends, so you don't repeat them"
          claims={deadEnds}
          tone="warn"
          {...sources}
        />
      </section>
    );
  }
  if (!fallbackText) {
    return (
      <section className={styles.card}>
        <p>
          Nothing concluded yet. What came of this session appears here once it has enough substance
          to distill.
        </p>
      </section>
    );
  }
  return (
    <section className={styles.card}>
      <h2 className={styles.heading}>Where it stopped</h2>
      <Markdown keepsLines text={fallbackText} className={styles.last} />
      <p className={styles.note}>
        Not yet distilled. The conclusion appears when the session settles.
      </p>
    </section>
  );
}
