import type { DocRecord } from "@quillmere/schema/procedures/docs.ts";
import { BookOpen, Brain, type LucideIcon, Plus, ScrollText, Search } from "lucide-react";
import { type ReactNode, useRef, useState } from "react";
import { SecondaryButton } from "../controls/button.tsx";
import { TextField } from "../controls/field.tsx";
import { PlainButton } from "../controls/plain-button.tsx";
import { Segmented } from "../controls/segmented.tsx";
import { ipcSentence } from "../errors/sentence.ts";
import { docHref } from "../links/hrefs.ts";
import { ScreenHeader } from "../screen/screen-header.tsx";
import { DecisionLogPage } from "./decision-log-page.tsx";
import { DecisionLogs } from "./decision-logs.tsx";
import { DocIndex, type EmptyLink, type NamedIssue, type StatusRead } from "./doc-index.tsx";
import { useKnowledge } from "./knowledge-host.tsx";
import {
  type DocGrouping,
  docMatches,
  firstDocsComing,
  type KnowledgePane,
  type KnowledgeProject,
  type KnowledgeTeam,
  logMatches,
  newestLogsFirst,
} from "./knowledge-model.ts";
import styles from "./knowledge-surface.module.css";
import { type KnowledgeFound, SearchView } from "./search-view.tsx";
import { SpaceTree } from "./space-tree.tsx";
import { useKnowledgeKeys } from "./use-knowledge-keys.ts";
import { type PaneSources, useKnowledgePane } from "./use-knowledge-pane.ts";

/** Which row of the column is the current one. */
const ROW_OF = {
  index: "index",
  search: "index",
  logs: "logs",
  log: "logs",
  memory: "memory",
} as const satisfies Record<KnowledgePane["kind"], KnowledgePane["kind"]>;

export interface KnowledgeSurfaceProps extends PaneSources {
  docs: readonly DocRecord[];
  unlinkedCount: number;
  projects: readonly KnowledgeProject[];
  teams: readonly KnowledgeTeam[];
  status: StatusRead;
  onSearch: (query: string) => void;
  emptyLinks: readonly EmptyLink[];
  /** The workspace's memory: whether it is on, once that is known, and its pane. */
  memory?: { isOn?: boolean; pane: ReactNode };
  /** Where the screen was opened on: new docs go there. */
  team?: string;
  project?: string;
  /** Where it was opened on an issue. */
  issue?: NamedIssue;
}

/** The workspace's docs and decisions: a column that chooses, and the pane that shows. */
export function KnowledgeSurface(props: KnowledgeSurfaceProps) {
  const { docs, logs, unlinkedCount, projects, teams, status, found, onSearch, memory } = props;
  const { host, writes } = useKnowledge();
  const { pane, open } = useKnowledgePane(props);
  const [filter, setFilter] = useState("");
  const [groupBy, setGroupBy] = useState<DocGrouping>("team");
  const [issue, setIssue] = useState(props.issue);
  const [isCreating, setCreating] = useState(false);
  const [error, setError] = useState<string>();
  const search = useRef<HTMLDivElement>(null);
  const shownDocs = docs.filter((doc) => docMatches(filter, doc));
  const shownLogs = newestLogsFirst(logs).filter((log) => logMatches(filter, log));
  const log = pane.kind === "log" && logs.find((one) => one.issue.entityId === pane.issueId);

  const create = async () => {
    if (isCreating) return;
    setCreating(true);
    setError(undefined);
    try {
      const place = { teamEntityId: props.team, projectEntityId: props.project };
      host.open(docHref(await writes.createDoc({ title: "Untitled", ...place })));
    } catch (refusal) {
      setError(ipcSentence(refusal, "Could not create the doc."));
    }
    setCreating(false);
  };
  useKnowledgeKeys({
    search: () => search.current?.querySelector("input") ?? undefined,
    filter,
    onClear: () => setFilter(""),
    onCreate: () => void create(),
    onOpenTab: host.openInNewTab,
  });

  const place = (kind: "index" | "logs" | "memory", label: string, Icon: LucideIcon) => ({
    label,
    Icon,
    isCurrent: kind === ROW_OF[pane.kind],
    onOpen: () => open({ kind }),
  });
  const memoryState = memory?.isOn === undefined ? undefined : memory.isOn ? "On" : "Off";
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
        <div ref={search} className={styles.search}>
          <TextField
            icon={<Search />}
            type="search"
            label="Search docs, decision logs and cited memory"
            placeholder="Search… Enter searches docs and memory"
            value={filter}
            onValueChange={setFilter}
            onEnter={() => onSearch(filter.trim())}
          />
        </div>
        <SecondaryButton keys="c" disabled={isCreating} onClick={() => void create()}>
          <Plus size={14} />
          New doc
        </SecondaryButton>
      </ScreenHeader>
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
      <div className={styles.body}>
        <nav aria-label="Knowledge" className={styles.side}>
          <SpaceRow {...place("index", "Index", BookOpen)} count={shownDocs.length} />
          <SpaceRow {...place("logs", "Decision logs", ScrollText)} count={shownLogs.length} />
          {memory && <SpaceRow {...place("memory", "Memory", Brain)} count={memoryState} />}
          <h2>Spaces</h2>
          <Segmented
            label="Group docs by"
            className={styles.by}
            value={groupBy}
            options={[
              { value: "team", label: "Team" },
              { value: "project", label: "Project" },
            ]}
            onChange={setGroupBy}
          />
          <SpaceTree docs={shownDocs} groupBy={groupBy} projects={projects} teams={teams} />
          {shownDocs.length === 0 && (
            <p className={styles.none}>{noDocsLine(docs.length, filter, status)}</p>
          )}
        </nav>
        <div key={placeIn(pane, found)} className={styles.main}>
          {pane.kind === "memory" && memory?.pane}
          {pane.kind === "search" && found && <SearchView {...found} />}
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
              unlinkedCount={unlinkedCount}
              onOpen={(issueId) => open({ kind: "log", issueId })}
            />
          )}
          {pane.kind === "index" && (
            <DocIndex
              docs={shownDocs}
              total={docs.length}
              projects={projects}
              teams={teams}
              status={status}
              issue={issue}
              initialTeam={props.team}
              initialProject={props.project}
              onClearIssue={() => setIssue(undefined)}
              emptyLinks={props.emptyLinks}
            />
          )}
        </div>
      </div>
    </div>
  );
}

/** Each has a scroll position of its own, and begins at its top. */
function placeIn(pane: KnowledgePane, found: KnowledgeFound | undefined): string {
  if (pane.kind === "log") return `log ${pane.issueId}`;
  return pane.kind === "search" ? `search ${found?.query}` : pane.kind;
}

/** Why the column names no doc; nothing while that is not known. */
function noDocsLine(total: number, filter: string, status: StatusRead): string | undefined {
  if (total > 0) return `No doc matches “${filter}”.`;
  if (status.data === undefined && !status.failure) return undefined;
  return firstDocsComing(status.data)
    ? "The first docs are on the way."
    : "No docs yet. New doc starts one.";
}

interface SpaceRowProps {
  label: string;
  Icon: LucideIcon;
  count?: number | string;
  isCurrent: boolean;
  onOpen: () => void;
}

function SpaceRow({ label, Icon, count, isCurrent, onOpen }: SpaceRowProps) {
  return (
    <PlainButton
      className={styles.place}
      aria-current={isCurrent ? "page" : undefined}
      onClick={onOpen}
    >
      <Icon size={14} />
      {label}
      <span>{count}</span>
    </PlainButton>
  );
}
