import type { KnowledgeStatusView } from "@quillmere/schema/knowledge-status.ts";
import type { DocRecord } from "@quillmere/schema/procedures/docs.ts";
import { plural } from "@quillmere/schema/words.ts";
import { FileText, X } from "lucide-react";
import { useState } from "react";
import { SecondaryLink } from "../controls/button-link.tsx";
import { IconButton } from "../controls/icon-button.tsx";
import { Tag } from "../controls/pill.tsx";
import { RelativeTime } from "../format/time.tsx";
import { docHref } from "../links/hrefs.ts";
import { UiLink } from "../links/link.tsx";
import { ProjectSquare } from "../marks/project-square.tsx";
import { SideReadRetry } from "../screen/side-read.tsx";
import { Picker } from "../sessions/picker.tsx";
import styles from "./doc-index.module.css";
import { DocMenu } from "./doc-menu.tsx";
import { useKnowledge } from "./knowledge-host.tsx";
import {
  docTitle,
  type EmptyLink,
  emptyIndexWords,
  isOut,
  type KnowledgeProject,
  type KnowledgeTeam,
  type SideRead,
  writtenByLastRun,
} from "./knowledge-model.ts";
import { WritingStatus } from "./writing-status.tsx";

/** How the writing of docs stands; null where nothing writes them. */
export type StatusRead = SideRead<KnowledgeStatusView | null>;

export interface DocIndexProps {
  /** Those that match what is typed in the search. */
  docs: readonly DocRecord[];
  /** How many there are at all. */
  total: number;
  projects: readonly KnowledgeProject[];
  teams: readonly KnowledgeTeam[];
  initialTeam?: string;
  initialProject?: string;
  /** The ref of an issue that the index is narrowed to, and the docs that name it, once known. */
  issue?: string;
  issueDocIds?: readonly string[];
  onClearIssue: () => void;
  status?: StatusRead;
  /** What the person can do while there are no docs. */
  emptyLinks?: readonly EmptyLink[];
  /** The docs could not be read. */
  failed: boolean;
}

/** Every doc of the workspace in one list, to narrow by space, project and issue. */
export function DocIndex(props: DocIndexProps) {
  const { docs, total, projects, teams, issue, issueDocIds, status, failed } = props;
  const { host } = useKnowledge();
  const known = (places: readonly KnowledgeTeam[], id: string | undefined) =>
    places.find(({ entityId }) => entityId === id)?.entityId ?? null;
  const [team, setTeam] = useState(() => known(teams, props.initialTeam));
  const [project, setProject] = useState(() => known(projects, props.initialProject));
  const shown = docs.filter(
    (doc) =>
      (!team || doc.teamEntityId === team) &&
      (!project || doc.projectEntityId === project) &&
      (!issue || !issueDocIds || issueDocIds.includes(doc.entityId)),
  );
  return (
    <section aria-label="Index" className={styles.index}>
      <header className={styles.top}>
        <h2>Index</h2>
        <span className={styles.count}>
          {(total > 0 || !failed) && plural(shown.length, "doc")}
        </span>
        {issue && (
          <span className={styles.issue}>
            Names <code>{issue}</code>
            <IconButton
              size="small"
              label={`Stop filtering by ${issue}`}
              onClick={props.onClearIssue}
            >
              <X size={13} />
            </IconButton>
          </span>
        )}
        {teams.length > 0 && <Facet name="Space" places={teams} value={team} onChange={setTeam} />}
        {projects.length > 0 && (
          <Facet name="Project" places={projects} value={project} onChange={setProject} />
        )}
      </header>
      {status?.failure && (
        <SideReadRetry
          className={styles.retry}
          label="Knowledge status did not load."
          onRetry={host.refresh}
        />
      )}
      <WritingStatus
        status={status?.data}
        hasDocs={total > 0}
        written={writtenByLastRun(docs, status?.data)}
      />
      {failed && (
        <SideReadRetry className={styles.retry} label="Docs did not load." onRetry={host.refresh} />
      )}
      {total === 0 && !failed && <EmptyIndex status={status} links={props.emptyLinks} />}
      {total > 0 && shown.length === 0 && (
        <p className={styles.none}>
          {issue ? `No doc names ${issue} yet.` : "No doc matches these filters."}
        </p>
      )}
      {shown.length > 0 && (
        <>
          <div className={styles.labels} aria-hidden>
            <span>Doc</span>
            <span>Space</span>
            <span>Project</span>
            <span>Words</span>
            <span>Updated</span>
          </div>
          <ul aria-label="Docs">
            {shown.map((doc) => (
              <li key={doc.entityId}>
                <DocMenu doc={doc}>
                  <DocRow
                    doc={doc}
                    parent={docs.find(({ entityId }) => entityId === doc.parentEntityId)}
                    team={teams.find(({ entityId }) => entityId === doc.teamEntityId)}
                    project={projects.find(({ entityId }) => entityId === doc.projectEntityId)}
                  />
                </DocMenu>
              </li>
            ))}
          </ul>
        </>
      )}
    </section>
  );
}

interface FacetProps {
  name: string;
  places: readonly KnowledgeTeam[];
  value: string | null;
  onChange: (value: string | null) => void;
}

function Facet({ name, places, value, onChange }: FacetProps) {
  const options = places.map(({ entityId, name: label }) => ({ value: entityId, label }));
  return (
    <span className={styles.facet}>
      {name}
      <Picker label={name} all="All" value={value} options={options} onChange={onChange} />
    </span>
  );
}

interface DocRowProps {
  doc: DocRecord;
  parent?: DocRecord;
  team?: KnowledgeTeam;
  project?: KnowledgeProject;
}

const FROM_SESSIONS =
  "Written from the workspace’s sessions. Each line cites where it was learned.";

function DocRow({ doc, parent, team, project }: DocRowProps) {
  return (
    <UiLink href={docHref(doc)} className={styles.row} data-index-row>
      <span className={styles.doc}>
        <FileText size={14} />
        {parent && <i>{docTitle(parent)} /</i>}
        <b>{docTitle(doc)}</b>
        {doc.generated && (
          <span title={FROM_SESSIONS}>
            <Tag>From sessions</Tag>
          </span>
        )}
      </span>
      <span className={styles.space}>{team?.name ?? "Workspace"}</span>
      <span className={styles.project}>
        {project ? <ProjectSquare hue={project.hue} /> : null}
        <span className={styles.name}>{project?.name ?? <em>None</em>}</span>
      </span>
      <span>
        {doc.wordCount}
        <span className={styles.unit}>{doc.wordCount === 1 ? " word" : " words"}</span>
      </span>
      <RelativeTime iso={doc.updatedAt} />
    </UiLink>
  );
}

function EmptyIndex({ status, links }: { status?: StatusRead; links?: readonly EmptyLink[] }) {
  if (isOut(status)) return <div className={styles.empty} aria-busy="true" />;
  const empty = emptyIndexWords(status?.data, links);
  return (
    <div className={styles.empty}>
      <h3>{empty.title}</h3>
      <p>{empty.text}</p>
      {empty.links.length > 0 && (
        <div>
          {empty.links.map(({ label, href, testId }) => (
            <SecondaryLink key={href} href={href} data-testid={testId}>
              {label}
            </SecondaryLink>
          ))}
        </div>
      )}
    </div>
  );
}
