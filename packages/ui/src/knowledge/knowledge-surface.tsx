import type { DocRecord } from "@quillmere/schema/procedures/docs.ts";
import type { MemorySettingsView } from "@quillmere/schema/procedures/memory.ts";
import { Plus, Search } from "lucide-react";
import { type ReactNode, useMemo, useRef, useState } from "react";
import { SecondaryButton } from "../controls/button.tsx";
import { TextField } from "../controls/field.tsx";
import { countLabel } from "../format/text.ts";
import { docHref } from "../links/hrefs.ts";
import { ScreenHeader } from "../screen/screen-header.tsx";
import { ListSkeleton } from "../screen/screen-states.tsx";
import { DecisionLogPage } from "./decision-log-page.tsx";
import { DecisionLogs } from "./decision-logs.tsx";
import { DocIndex, type StatusRead } from "./doc-index.tsx";
import { KnowledgeColumn } from "./knowledge-column.tsx";
import { useKnowledge } from "./knowledge-host.tsx";
import {
  docMatches,
  type EmptyLink,
  isOut,
  type KnowledgePane,
  type KnowledgeProject,
  type KnowledgeTeam,
  logMatches,
  newestLogsFirst,
  type SideRead,
} from "./knowledge-model.ts";
import styles from "./knowledge-surface.module.css";
import { MemoryPane, MemoryPaneLoading } from "./memory/memory-pane.tsx";
import { SearchView, type SearchViewProps } from "./search-view.tsx";
import { useAct } from "./use-act.ts";
import { useKnowledgeKeys } from "./use-knowledge-keys.ts";
import { type PaneSources, useKnowledgePane } from "./use-knowledge-pane.ts";

export interface KnowledgeSurfaceProps extends PaneSources {
  /** How many decisions reach no issue, and so no log. */
  unlinkedCount?: number;
  /** More logs will come by themselves. */
  logsGrow?: boolean;
  /** `logs` has the newest ones; older ones were not read. */
  logsAreCut?: boolean;
  docs?: readonly DocRecord[];
  projects?: readonly KnowledgeProject[];
  teams?: readonly KnowledgeTeam[];
  /** The last search, with what it found in docs and among teammates; `results` is the rest. */
  query?: string;
  docResults?: readonly DocRecord[];
  teammateResults?: SearchViewProps["teammates"];
  /** Left out: Enter asks the server for this page, with the words as its "q". */
  onSearch?: (query: string) => void;
  /** The ref of the issue that the index begins with, and the docs that name it, once known. */
  issue?: string;
  issueDocIds?: readonly string[];
  memory?: SideRead<MemorySettingsView>;
  /** What memory holds, where the reader can go through it. */
  memoryReview?: ReactNode;
  knowledgeStatus?: StatusRead;
  /** What the person can do while there are no docs. */
  emptyLinks?: readonly EmptyLink[];
  /** Whether letters and arrows act on the list. */
  keys?: boolean;
  /** What could not be read. */
  unavailable?: readonly ("docs" | "logs" | "search")[];
}

const NONE: readonly never[] = [];

/** The workspace's docs and decisions: a column that chooses, and the pane that shows. */
export function KnowledgeSurface(props: KnowledgeSurfaceProps) {
  const { logs, docs = NONE, projects = NONE, teams = NONE, unavailable = NONE } = props;
  const { query = "", results, onSearch, team, project, memory, keys = false } = props;
  const { host, writes } = useKnowledge();
  const { pane, open } = useKnowledgePane(props);
  const [filter, setFilter] = useState(query);
  const [issue, setIssue] = useState(props.issue);
  const creation = useAct("Could not create the doc.");
  const search = useRef<HTMLInputElement>(null);
  const shownDocs = useMemo(() => docs.filter((doc) => docMatches(filter, doc)), [docs, filter]);
  const newestLogs = useMemo(() => newestLogsFirst(logs), [logs]);
  const shownLogs = newestLogs.filter((log) => logMatches(filter, log));
  const log = pane.kind === "log" && logs.find((one) => one.issue.entityId === pane.issueId);
  const isMissing = (part: "docs" | "logs") => unavailable.includes(part) && !props[part]?.length;

  const create = () => {
    if (creation.isBusy) return;
    void creation.run(async () => {
      const place = { teamEntityId: team, projectEntityId: project };
      host.open(docHref(await writes.createDoc({ title: "Untitled", ...place })));
    });
  };
  useKnowledgeKeys(keys, {
    search,
    filter,
    onClear: () => setFilter(""),
    onCreate: create,
    onOpenTab: host.openInNewTab,
  });

  return (
    <div className={styles.surface}>
      <ScreenHeader
        place="knowledge"
        title="Knowledge"
        detail={
          <span className={styles.about}>
            The workspace’s docs, and a decision log for every issue
          </span>
        }
      >
        <form
          className={styles.search}
          onSubmit={(event) => {
            if (onSearch) event.preventDefault();
          }}
        >
          <TextField
            ref={search}
            icon={<Search />}
            type="search"
            name="q"
            label="Search docs, decision logs and cited memory"
            placeholder="Search… Enter searches docs and memory"
            value={filter}
            onValueChange={setFilter}
            onEnter={onSearch && (() => onSearch(filter.trim()))}
          />
        </form>
        <SecondaryButton keys={keys ? "c" : undefined} disabled={creation.isBusy} onClick={create}>
          <Plus size={14} />
          New doc
        </SecondaryButton>
      </ScreenHeader>
      {creation.error && (
        <p role="alert" className={styles.error}>
          {creation.error}
        </p>
      )}
      <div className={styles.body}>
        <KnowledgeColumn
          pane={pane}
          onOpen={open}
          docs={shownDocs}
          docTotal={isMissing("docs") ? undefined : docs.length}
          logCount={isMissing("logs") ? undefined : countLabel(shownLogs.length, !props.logsAreCut)}
          projects={projects}
          teams={teams}
          memory={memory}
          status={props.knowledgeStatus}
          filter={filter}
        />
        <div key={placeIn(pane, props)} className={styles.main}>
          {pane.kind === "memory" &&
            (isOut(memory) ? (
              <MemoryPaneLoading />
            ) : (
              <MemoryPane view={memory?.data} review={props.memoryReview} onRetry={host.refresh} />
            ))}
          {pane.kind === "search" && results && (
            <SearchView
              query={query}
              results={results}
              docs={props.docResults ?? NONE}
              teammates={props.teammateResults}
              failed={unavailable.includes("search")}
              onRetry={host.refresh}
            />
          )}
          {log && (
            <DecisionLogPage
              log={log}
              marked={pane.entryId}
              onBack={() => open({ kind: "logs" })}
            />
          )}
          {(pane.kind === "logs" || (pane.kind === "log" && !log)) && (
            <DecisionLogs
              logs={shownLogs}
              total={logs.length}
              filter={filter}
              unlinkedCount={props.unlinkedCount ?? 0}
              isGrowing={props.logsGrow}
              isCut={props.logsAreCut}
              onOpen={(issueId) => open({ kind: "log", issueId })}
              failed={unavailable.includes("logs")}
              onRetry={host.refresh}
            />
          )}
          {pane.kind === "index" && (
            <DocIndex
              docs={shownDocs}
              total={docs.length}
              projects={projects}
              teams={teams}
              initialTeam={team}
              initialProject={project}
              issue={issue}
              issueDocIds={props.issueDocIds}
              onClearIssue={() => setIssue(undefined)}
              status={props.knowledgeStatus}
              emptyLinks={props.emptyLinks}
              failed={unavailable.includes("docs")}
            />
          )}
        </div>
      </div>
    </div>
  );
}

/** Stands where the surface will, below its header. */
export const KnowledgeSkeleton = ({ testId }: { testId?: string }) => (
  <div className={styles.surface}>
    <div className={styles.body}>
      <div className={styles.side} />
      <div className={styles.main}>
        <ListSkeleton testId={testId} />
      </div>
    </div>
  </div>
);

/** Each has a scroll position and choices of its own, and begins at its top. */
function placeIn(pane: KnowledgePane, { query, team, project }: KnowledgeSurfaceProps): string {
  if (pane.kind === "log") return `log ${pane.issueId}`;
  if (pane.kind === "index") return `index ${team} ${project}`;
  return pane.kind === "search" ? `search ${query}` : pane.kind;
}
