import { SecondaryButton } from "../controls/button.tsx";
import type { AskEntry } from "../sessions/needs-you.ts";
import { AskRow } from "./ask-row.tsx";
import type { HomeReads, NeedsYouRow } from "./home-model.ts";
import styles from "./needs-you-section.module.css";
import { MAX_SHOWN, type Placed } from "./places.ts";
import { NoRows, Section, SeeAll } from "./section.tsx";
import { type AnswerWaiting, WaitingSession } from "./waiting-row.tsx";

export interface NeedsYouSectionProps {
  /** All that waits; `rows` are those on show. */
  needsYou: readonly NeedsYouRow[];
  sections: HomeReads;
  now: number;
  onOpenSession: (sessionId: string) => void;
  onAnswer: AnswerWaiting;
  onSeeSessions: () => void;
  onSeeInbox: () => void;
  onRetry: () => void;
  /** Given while there is no repository. */
  onAddRepository?: () => void;
  onNewSession: () => void;
  rows: readonly Placed<NeedsYouRow>[];
  onOpenAsk: (ask: AskEntry) => void;
}

export function NeedsYouSection(props: NeedsYouSectionProps) {
  const { rows, needsYou, sections, now, onOpenAsk, onOpenSession, onAnswer } = props;
  const { onSeeSessions, onSeeInbox, onRetry } = props;
  const has = (kind: NeedsYouRow["kind"]) => needsYou.some((row) => row.kind === kind);
  const footer = needsYou.length > MAX_SHOWN && (
    <>
      {has("session") && <SeeAll place="Sessions" onClick={onSeeSessions} />}
      {has("ask") && <SeeAll place="Inbox" onClick={onSeeInbox} />}
    </>
  );
  return (
    <Section
      title="Needs you"
      waits
      count={sections.needsYou === "ready" ? needsYou.length : undefined}
      footer={footer}
    >
      {rows.length === 0 ? (
        <NoRows status={sections.needsYou} failed="What needs you did not load." onRetry={onRetry}>
          <WhatNext {...props} />
        </NoRows>
      ) : (
        <ul className={styles.card}>
          {rows.map(({ row, ...place }) =>
            row.kind === "ask" ? (
              <AskRow key={place.id} place={place} now={now} ask={row} onOpen={onOpenAsk} />
            ) : (
              <WaitingSession
                key={place.id}
                place={place}
                now={now}
                onAnswer={onAnswer}
                waiting={row}
                onOpen={onOpenSession}
              />
            ),
          )}
        </ul>
      )}
    </Section>
  );
}

type WhatNextProps = Pick<NeedsYouSectionProps, "onAddRepository" | "onNewSession">;

function WhatNext({ onAddRepository, onNewSession }: WhatNextProps) {
  if (onAddRepository) {
    return (
      <>
        No repositories yet.
        <SecondaryButton size="small" onClick={onAddRepository}>
          Add one
        </SecondaryButton>
        and your agents' sessions are saved here.
      </>
    );
  }
  return (
    <>
      Nothing needs you right now.
      <SecondaryButton size="small" onClick={onNewSession}>
        Start a session
      </SecondaryButton>
    </>
  );
}
