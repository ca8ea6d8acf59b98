import type { DecisionRow, IssueRailSession } from "@quillmere/schema/procedures/issues.ts";
import { Terminal } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { Segmented } from "../controls/segmented.tsx";
import { RelativeTime } from "../format/time.tsx";
import { sessionHref } from "../links/hrefs.ts";
import { UiLink } from "../links/link.tsx";
import { CitationChip } from "../session/citation-chip.tsx";
import styles from "./decision-log.module.css";
import { knowledgeColor, knowledgeLabel } from "./knowledge-types.ts";

const ALL = "";

export interface DecisionLogProps {
  decisions: readonly DecisionRow[];
  /** Those that may have recorded them. */
  sessions: readonly Pick<IssueRailSession, "sessionId" | "entityId" | "displayTitle">[];
  /** The id of an entry to bring into view. */
  marked?: string;
}

/** What people and sessions recorded about an issue, each with its source. */
export function DecisionLog({ decisions, sessions, marked }: DecisionLogProps) {
  const [chosen, setChosen] = useState(ALL);
  const byType = Map.groupBy(decisions, ({ memoryType }) => memoryType);
  const shown = byType.get(chosen) ?? decisions;
  const list = useRef<HTMLUListElement>(null);
  const here = decisions.find(({ citationEventId }) => citationEventId === marked)?.citationEventId;
  useEffect(() => {
    if (here) list.current?.querySelector("[aria-current]")?.scrollIntoView({ block: "center" });
  }, [here]);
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
      <ul ref={list}>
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
                {session && (
                  <UiLink href={sessionHref(session)}>
                    <Terminal size={13} aria-hidden />
                    <span>{session.displayTitle || "Untitled session"}</span>
                  </UiLink>
                )}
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
