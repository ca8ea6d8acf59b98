import type { DecisionLog } from "@quillmere/schema/procedures/decisions.ts";
import { plural } from "@quillmere/schema/words.ts";
import { PlainButton } from "../controls/plain-button.tsx";
import { StatusIcon } from "../controls/status-icon.tsx";
import { RelativeTime } from "../format/time.tsx";
import { knowledgeColor, knowledgeLabel } from "../issue/knowledge-types.ts";
import { SideReadRetry } from "../screen/side-read.tsx";
import { useKeptScroller } from "../screen/visit.ts";
import styles from "./decision-logs.module.css";
import { unlinkedSentence } from "./knowledge-model.ts";

export interface DecisionLogsProps {
  /** Those that match what is typed in the search. */
  logs: readonly DecisionLog[];
  /** How many there are at all. */
  total: number;
  filter: string;
  /** Decisions that reach no issue. */
  unlinkedCount: number;
  /** More will come by itself. */
  isGrowing?: boolean;
  /** Only the newest logs were read. */
  isCut?: boolean;
  onOpen: (issueId: string) => void;
  /** The logs could not be read. */
  failed: boolean;
  onRetry: () => void;
}

/** One log for each issue that somebody or something decided about. */
export function DecisionLogs(props: DecisionLogsProps) {
  const { unlinkedCount, isGrowing, isCut, failed } = props;
  return (
    <section ref={useKeptScroller()} aria-label="Decision logs" className={styles.logs}>
      <header className={styles.top}>
        <h2>Decision logs</h2>
        <p>
          One log per issue: what was decided about it, by people and in the sessions working on it,
          each entry citing where it was recorded.
        </p>
      </header>
      <Logs {...props} />
      {isGrowing && !failed && <p className={styles.rest}>Loading entries</p>}
      {isCut && <p className={styles.rest}>Older logs stand on their issues’ pages.</p>}
      {unlinkedCount > 0 && <p className={styles.rest}>{unlinkedSentence(unlinkedCount)}</p>}
    </section>
  );
}

function Logs(props: DecisionLogsProps) {
  const { logs, total, filter, isGrowing, onOpen, failed, onRetry } = props;
  if (failed) {
    const label = "Decision logs did not load.";
    return <SideReadRetry className={styles.rest} label={label} onRetry={onRetry} />;
  }
  if (total === 0 && isGrowing) return null;
  if (total === 0) {
    return (
      <div className={styles.none}>
        <p>No decisions recorded yet</p>
        <p>
          When a session or a person records a decision about an issue, that issue gets a log here,
          each entry citing the moment it was recorded.
        </p>
      </div>
    );
  }
  if (logs.length === 0) return <p className={styles.rest}>No log matches “{filter}”.</p>;
  return (
    <ul aria-label="Logs" className={styles.list}>
      {logs.map((log) => (
        <li key={log.issue.entityId}>
          <LogRow log={log} onOpen={() => onOpen(log.issue.entityId)} />
        </li>
      ))}
    </ul>
  );
}

function LogRow({ log, onOpen }: { log: DecisionLog; onOpen: () => void }) {
  const { issue, sessions, decisions } = log;
  const [newest] = decisions;
  const counts = [plural(log.decisionCount ?? decisions.length, "entry", "entries")];
  if (sessions.length > 0) counts.push(plural(sessions.length, "session"));
  return (
    <PlainButton className={styles.row} onClick={onOpen}>
      <StatusIcon category={issue.statusCategory} label={issue.status} />
      <span className={styles.issue}>
        <code>{issue.ref}</code>
        {issue.title}
      </span>
      <span className={styles.count}>{counts.join(" · ")}</span>
      {newest && (
        <span className={styles.newest}>
          <b>
            <i style={{ background: knowledgeColor(newest.memoryType) }} />
            {knowledgeLabel(newest.memoryType)}
          </b>
          {newest.statement}
        </span>
      )}
      {newest?.recordedAt && <RelativeTime iso={newest.recordedAt} />}
    </PlainButton>
  );
}
