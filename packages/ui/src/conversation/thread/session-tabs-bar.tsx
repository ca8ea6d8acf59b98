import { SectionTabs } from "../../controls/section-tabs.tsx";
import {
  SESSION_PAGE_VIEWS,
  type SessionPageView,
  STREAM_LABELS,
  type StreamState,
  VIEW_LABELS,
} from "./page-views.ts";
import styles from "./session-tabs-bar.module.css";

const TABS = SESSION_PAGE_VIEWS.map((value) => ({ value, label: VIEW_LABELS[value] }));

export interface SessionTabsBarProps {
  view: SessionPageView;
  onSelect: (view: SessionPageView) => void;
  stream: StreamState;
  /** The run goes on. */
  live?: boolean;
  /** One short fact about the run. */
  runLine?: { text: string; tone?: "live" | "warn" };
}

/** The parts of a session's page, and how its thread arrives. */
export function SessionTabsBar(props: SessionTabsBarProps) {
  const { view, onSelect, stream, live = false, runLine } = props;
  return (
    <SectionTabs label="Session view" value={view} tabs={TABS} onChange={onSelect}>
      {runLine && (
        <span data-tone={runLine.tone} className={styles.fact}>
          {runLine.text}
        </span>
      )}
      <span className={styles.fact} data-tone={live && stream === "streaming" ? "live" : undefined}>
        {STREAM_LABELS[stream]}
      </span>
    </SectionTabs>
  );
}
