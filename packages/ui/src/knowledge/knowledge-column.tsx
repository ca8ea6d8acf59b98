import type { MemorySettingsView } from "@quillmere/schema/procedures/memory.ts";
import { BookOpen, Brain, type LucideIcon, ScrollText } from "lucide-react";
import { useState } from "react";
import { PlainButton } from "../controls/plain-button.tsx";
import { Segmented } from "../controls/segmented.tsx";
import type { StatusRead } from "./doc-index.tsx";
import {
  type DocGrouping,
  firstDocsComing,
  isOut,
  type KnowledgePane,
  type SideRead,
} from "./knowledge-model.ts";
import styles from "./knowledge-surface.module.css";
import { isOn } from "./memory/memory-model.ts";
import { SpaceTree, type SpaceTreeProps } from "./space-tree.tsx";

/** Which row of the column is the current one. */
const ROW_OF = {
  index: "index",
  search: "index",
  logs: "logs",
  log: "logs",
  memory: "memory",
} as const satisfies Record<KnowledgePane["kind"], KnowledgePane["kind"]>;

export interface KnowledgeColumnProps extends Omit<SpaceTreeProps, "groupBy"> {
  pane: KnowledgePane;
  onOpen: (pane: KnowledgePane) => void;
  /** How many docs there are at all, and how many logs match; nothing when they were not read. */
  docTotal?: number;
  logCount?: string;
  memory?: SideRead<MemorySettingsView>;
  status?: StatusRead;
  filter: string;
}

/** Chooses what Knowledge shows, and lists the docs by where they belong. */
export function KnowledgeColumn(props: KnowledgeColumnProps) {
  const { pane, onOpen, docs, docTotal, logCount, memory, status, filter, ...places } = props;
  const [groupBy, setGroupBy] = useState<DocGrouping>("team");
  const place = (kind: "index" | "logs" | "memory") => ({
    isCurrent: kind === ROW_OF[pane.kind],
    onOpen: () => onOpen({ kind }),
  });
  return (
    <nav aria-label="Knowledge" className={styles.side}>
      <SpaceRow
        {...place("index")}
        Icon={BookOpen}
        label="Index"
        count={docTotal === undefined ? undefined : docs.length}
      />
      <SpaceRow {...place("logs")} Icon={ScrollText} label="Decision logs" count={logCount} />
      <SpaceRow
        {...place("memory")}
        Icon={Brain}
        label="Memory"
        count={memory?.data && (isOn(memory.data) ? "On" : "Off")}
      />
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
      <SpaceTree docs={docs} groupBy={groupBy} {...places} />
      {docs.length === 0 && <p className={styles.none}>{noDocsLine(docTotal, filter, status)}</p>}
    </nav>
  );
}

/** Why the column names no doc; nothing while that is not known. */
function noDocsLine(
  total: number | undefined,
  filter: string,
  status: StatusRead | undefined,
): string | undefined {
  if (total) return `No doc matches “${filter}”.`;
  if (total === undefined || isOut(status)) return undefined;
  return firstDocsComing(status?.data)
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
