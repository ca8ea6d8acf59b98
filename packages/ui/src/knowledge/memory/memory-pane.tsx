import type { MemorySettingsView } from "@quillmere/schema/procedures/memory.ts";
import type { ReactNode } from "react";
import { RelativeTime } from "../../format/time.tsx";
import { RunDot } from "../../marks/run-dot.tsx";
import { SideReadRetry } from "../../screen/side-read.tsx";
import { EarlierSessions } from "./earlier-sessions.tsx";
import { MemoryChange } from "./memory-change.tsx";
import {
  counted,
  defaultSentence,
  hasNotBegun,
  isOn,
  progressLine,
  searchLine,
  statusSentence,
  versionLabel,
} from "./memory-model.ts";
import styles from "./memory-pane.module.css";

const KEPT = "Notes kept from each session, each linked to where it came from.";

export interface MemoryPaneProps {
  /** Nothing when it could not be read. */
  view?: MemorySettingsView;
  /** What memory holds, where the reader can go through it. */
  review?: ReactNode;
  onRetry?: () => void;
}

/** How the workspace's memory is doing, and the two things that can be done about it. */
export function MemoryPane({ view, review, onRetry }: MemoryPaneProps) {
  if (!view) {
    return (
      <section aria-label="Memory" className={styles.pane}>
        <Heading detail={KEPT} />
        <SideReadRetry
          className={styles.failure}
          label={`Memory status could not be loaded. Nothing was changed.${onRetry ? "" : " Reload to try again."}`}
          onRetry={onRetry}
        />
        {review}
      </section>
    );
  }
  return (
    <section aria-label="Memory" className={styles.pane}>
      <Heading />
      <MemoryStatus view={view} />
      <EarlierSessions view={view} />
      <MemoryChange view={view} />
      {review}
      <footer className={styles.foot}>
        <p>{view.authorityNote}</p>
        <p>{view.switchNote}</p>
      </footer>
    </section>
  );
}

/** Takes the place of the pane until its settings are there, line for line. */
export function MemoryPaneLoading() {
  return (
    <section aria-label="Memory" aria-busy="true" className={styles.pane}>
      <Heading />
      <div className={styles.status}>
        <i className={styles.dot} />
        <Skeleton width={380} />
        <Skeleton width={210} />
      </div>
      <dl className={styles.rows}>
        {[36, 224, 72, 148].map((width) => (
          <Row key={width} term={<Skeleton width={96} />}>
            <Skeleton width={width} />
          </Row>
        ))}
      </dl>
    </section>
  );
}

function Heading({ detail }: { detail?: string }) {
  return (
    <header className={styles.heading}>
      <h2>Memory</h2>
      <p>{detail ?? `${KEPT} Recall returns the ones that answer first.`}</p>
    </header>
  );
}

function MemoryStatus({ view }: { view: MemorySettingsView }) {
  const { active, progress, kept, isDefault, changedAt, changedBy, servedToYou } = view;
  return (
    <>
      <div className={styles.status}>
        <RunDot tone={isOn(view) ? "done" : "open"} />
        <p>{statusSentence(view)}</p>
        <p>
          {isDefault ? (
            defaultSentence(view)
          ) : (
            <>
              Changed <RelativeTime iso={changedAt} /> by{" "}
              {changedBy?.name ?? "someone no longer here"}
            </>
          )}
        </p>
      </div>
      <dl className={styles.rows}>
        {isOn(view) && <Row term="Notes you can see">{servedToYou.toLocaleString("en-US")}</Row>}
        {progress.map((version) => (
          <Row
            key={version.key}
            term={versionLabel(view, version.key)}
            about={version.key === active ? "Everyone sees these" : "On trial, nobody sees these"}
          >
            {progressLine(version)}
            {version.notSearchable > 0 && (
              <small>{counted(version.notSearchable, "note")} not searchable yet</small>
            )}
          </Row>
        ))}
        {kept.map(({ key, stored }) => (
          <Row key={key} term={versionLabel(view, key)} about="Not in use">
            {counted(stored, "note")} kept, not shown
          </Row>
        ))}
        <Row term="Search">{searchLine(view.search)}</Row>
      </dl>
      {hasNotBegun(view) && (
        <p className={styles.note}>
          Sessions are read by the background worker. If it has no model key, nothing is read and
          nothing is spent, and the count of sessions read stays at zero.
        </p>
      )}
    </>
  );
}

interface RowProps {
  term: ReactNode;
  about?: string;
  children: ReactNode;
}

function Row({ term, about, children }: RowProps) {
  return (
    <div>
      <dt>
        {term}
        {about && <small>{about}</small>}
      </dt>
      <dd>{children}</dd>
    </div>
  );
}

function Skeleton({ width }: { width: number }) {
  return <i className={styles.skeleton} style={{ width }} />;
}
