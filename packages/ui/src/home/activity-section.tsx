import type { SidebarSession } from "../sessions/sidebar-session.ts";
import { ActivityRow } from "./activity-row.tsx";
import type { HomeReads, Scope } from "./home-model.ts";
import { MAX_SHOWN, type Placed } from "./places.ts";
import { Empty, Section, SeeAll, Skeleton } from "./section.tsx";

export interface ActivitySectionProps {
  sections: HomeReads;
  scope: Scope;
  now: number;
  onOpenSession: (sessionId: string) => void;
  onSeeSessions: () => void;
  title: string;
  rows: readonly Placed<SidebarSession>[];
  /** Of all, also those that are not shown. */
  count: number;
  /** More may follow, which are read as long as there are none. */
  isCut?: boolean;
  empty: string;
}

/** Sessions that run, or that are done. */
export function ActivitySection(props: ActivitySectionProps) {
  const { title, rows, count, isCut, empty, sections, scope, now, onOpenSession, onSeeSessions } =
    props;
  const { needsYou: status } = sections;
  const isWaiting = status === "loading" || isCut;
  return (
    <Section
      title={title}
      count={status === "ready" ? count : undefined}
      isCut={isCut}
      footer={count > MAX_SHOWN && <SeeAll place="Sessions" onClick={onSeeSessions} />}
    >
      {rows.length === 0 && (isWaiting ? <Skeleton /> : <Empty>{empty}</Empty>)}
      <ul>
        {rows.map(({ row, ...place }) => (
          <ActivityRow
            key={place.id}
            place={place}
            now={now}
            session={row}
            withStarter={scope === "team"}
            onOpen={onOpenSession}
          />
        ))}
      </ul>
    </Section>
  );
}
