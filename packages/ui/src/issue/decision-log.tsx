import type { DecisionRow, IssueRailSession } from "@quillmere/schema/procedures/issues.ts";
import { Terminal } from "lucide-react";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { Segmented } from "../controls/segmented.tsx";
import { RelativeTime } from "../format/time.tsx";
import { UiLink } from "../links/link.tsx";
import { CitationChip } from "../session/citation-chip.tsx";
import styles from "./decision-log.module.css";
import { knowledgeColor, knowledgeLabel } from "./knowledge-types.ts";

const ALL = "";

type LogSession = Pick<IssueRailSession, "sessionId" | "entityId" | "displayTitle">;

export interface DecisionLogProps {
  decisions: readonly DecisionRow[];
  /** Those that may have recorded them. */
  sessions?: readonly LogSession[];
  /** A session's address. Without it sessions are only named. */
  sessionLink?: (session: LogSession) => string;
  /** The id of an entry to bring into view. */
  marked?: string;
  /** What stands there while nothing is recorded. */
  empty: ReactNode;
  /** A page of its own, or a part of an issue's page. */
  size?: "page" | "inline";
}

/** What people and sessions recorded about an issue, each with its source. */
export function DecisionLog(props: DecisionLogProps) {
  const { decisions, sessions = [], sessionLink, marked, empty, size = "page" } = props;
  const [chosen, setChosen] = useState(ALL);
  const byType = Map.groupBy(decisions, ({ memoryType }) => memoryType);
  const shown = byType.get(chosen) ?? decisions;
  const list = useRef<HTMLUListElement>(null);
  const here = decisions.find(({ citationEventId }) => citationEventId === marked)?.citationEventId;
  useEffect(() => {
    if (here) list.current?.querySelector("[aria-current]")?.scrollIntoView({ block: "center" });
  }, [here]);
  if (decisions.length === 0) return empty;
  return (
    <>
      {byType.size > 1 && (
        <Segmented
          label="Kind"
          className={styles.kinds}
          value={byType.has(chosen) ? chosen : ALL}
          options={[
            { value: ALL, label: "All", count: decisions.length },
            ...[...byType].map(([type, rows]) => ({
              value: type,
              label: knowledgeLabel(type),
              count: rows.length,
            })),
          ]}
          onChange={setChosen}
        />
      )}
      <ul ref={list} className={styles.log} data-size={size}>
        {shown.map(({ citationEventId, memoryType, recordedAt, sessionId, statement }) => {
          const session = sessions.find((one) => one.sessionId === sessionId);
          return (
            <li
              key={`${citationEventId}${statement}`}
              className={styles.entry}
              aria-current={citationEventId === marked || undefined}
            >
              <p className={styles.about}>
                <i style={{ background: knowledgeColor(memoryType) }} />
                <b>{knowledgeLabel(memoryType)}</b>
                {recordedAt && <RelativeTime iso={recordedAt} />}
                {session && <SessionName session={session} href={sessionLink?.(session)} />}
              </p>
              <p>
                {statement} <CitationChip variant="mark" sources={[{ eventId: citationEventId }]} />
              </p>
            </li>
          );
        })}
      </ul>
    </>
  );
}

function SessionName({ session, href }: { session: LogSession; href?: string }) {
  const name = (
    <>
      <Terminal size={13} aria-hidden />
      <span>{session.displayTitle || "Untitled session"}</span>
    </>
  );
  return href ? (
    <UiLink className={styles.session} href={href}>
      {name}
    </UiLink>
  ) : (
    <span className={styles.session}>{name}</span>
  );
}
