import { PRIORITY_LABEL } from "@quillmere/schema/issues.ts";
import type { IssueRow } from "@quillmere/schema/procedures/issues.ts";
import { ArrowUpRight, ChevronRight } from "lucide-react";
import { type ReactNode, useId } from "react";
import { KeyCap } from "../controls/key-cap.tsx";
import { LabelPill, Tag } from "../controls/pill.tsx";
import { PlainButton } from "../controls/plain-button.tsx";
import { PriorityIcon } from "../controls/priority-icon.tsx";
import { StatusIcon } from "../controls/status-icon.tsx";
import { FIELD_TITLE, type PropertyField } from "../issues/issue-keys.ts";
import type { IssuePlaces } from "../issues/property-choices.tsx";
import { trackerName } from "../issues/tracker-name.ts";
import { projectHref, teamHref } from "../links/hrefs.ts";
import { UiLink } from "../links/link.tsx";
import { NobodyCircle } from "../marks/person-circle.tsx";
import { PrincipalAvatar } from "../marks/principal-avatar.tsx";
import { NoProjectSquare, ProjectSquare, TeamMark } from "../marks/project-square.tsx";
import type { Spot } from "../menus/popover.tsx";
import styles from "./issue-properties.module.css";

export interface IssuePropertiesProps {
  issue: IssueRow;
  places: Pick<IssuePlaces, "projects" | "teams">;
  sessionCount: number;
  /** Why the last write was refused. */
  error?: string;
  onOpen: (field: PropertyField, at: Spot) => void;
}

/** What is known of an issue. Each value opens the menu that its key opens. */
export function IssueProperties(props: IssuePropertiesProps) {
  const { issue, places, sessionCount, error, onOpen } = props;
  const { assignee, labels, projectEntityId, teamEntityId } = issue;
  const project = places.projects.find(({ entityId }) => entityId === projectEntityId);
  const team = places.teams.find(({ entityId }) => entityId === teamEntityId);
  const tracker = issue.provider ? trackerName(issue.provider) : "the tracker";
  return (
    <div className={styles.properties}>
      <Owner issue={issue} tracker={tracker} />
      <Property
        field="status"
        shortcut="S"
        onOpen={onOpen}
        mark={<StatusIcon category={issue.statusCategory} label={issue.status} />}
      >
        {issue.status}
      </Property>
      <Property
        field="priority"
        shortcut="P"
        onOpen={onOpen}
        mark={<PriorityIcon priority={issue.priority} />}
      >
        {issue.priorityLabel ?? PRIORITY_LABEL[issue.priority]}
      </Property>
      <Property
        field="assignee"
        shortcut="A"
        onOpen={onOpen}
        mark={
          assignee ? (
            <PrincipalAvatar kind={assignee.kind} name={assignee.name} principalId={assignee.id} />
          ) : (
            <NobodyCircle />
          )
        }
      >
        {assignee ? assignee.name : "Unassigned"}
      </Property>
      <Property
        field="project"
        shortcut="M"
        onOpen={onOpen}
        page={project && { href: projectHref(project), name: project.name }}
        mark={projectEntityId ? <ProjectSquare hue={project?.hue} /> : <NoProjectSquare />}
      >
        {project?.name ?? (projectEntityId ? "Archived project" : "No project")}
      </Property>
      <Property
        field="team"
        onOpen={onOpen}
        page={team && { href: teamHref(team), name: team.name }}
        mark={<TeamMark name={team?.name} />}
      >
        {team?.name ?? (teamEntityId ? "Archived team" : "No team")}
      </Property>
      {labels.length > 0 ? (
        <Property field="label" shortcut="L" onOpen={onOpen}>
          {labels.map((label) => (
            <LabelPill key={label} label={label} />
          ))}
        </Property>
      ) : (
        <Row name={FIELD_TITLE.label}>
          <span className={styles.none} data-field="label">
            No labels
          </span>
        </Row>
      )}
      <Row name="Agent runs">
        <span>{sessionCount}</span>
      </Row>
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
      {issue.url && (
        <UiLink href={issue.url} className={styles.tracker}>
          Open {issue.ref} in {tracker}
          <ArrowUpRight size={13} aria-hidden />
        </UiLink>
      )}
    </div>
  );
}

/** Whose a synced issue is. */
function Owner({ issue, tracker }: { issue: IssueRow; tracker: string }) {
  if (!issue.writable) {
    return (
      <p className={styles.owner}>
        <Tag>{tracker}-owned</Tag>
      </p>
    );
  }
  return issue.provider ? (
    <p
      className={styles.owner}
      title={`Changes made here stay in Quillmere. ${tracker} keeps its own.`}
    >
      <Tag>Synced from {tracker}</Tag>
    </p>
  ) : null;
}

const Row = ({ name, children }: { name: string; children: ReactNode }) => (
  <div className={styles.row}>
    <span className={styles.name}>{name}</span>
    {children}
  </div>
);

interface PropertyProps extends Pick<IssuePropertiesProps, "onOpen"> {
  field: PropertyField;
  shortcut?: string;
  /** Of the value itself. */
  page?: { href: string; name: string };
  mark?: ReactNode;
  children: ReactNode;
}

function Property({ field, shortcut, onOpen, page, mark, children }: PropertyProps) {
  const name = FIELD_TITLE[field];
  const valueId = useId();
  return (
    <Row name={name}>
      <PlainButton
        className={styles.value}
        data-field={field}
        aria-label={shortcut ? `${name} (${shortcut})` : name}
        aria-describedby={valueId}
        onClick={({ currentTarget }) => {
          const { left, bottom } = currentTarget.getBoundingClientRect();
          onOpen(field, { x: left, y: bottom });
        }}
      >
        {mark}
        <span id={valueId} className={field === "label" ? styles.labels : styles.words}>
          {children}
        </span>
        {shortcut && <KeyCap combo={shortcut} />}
      </PlainButton>
      {page && (
        <UiLink
          href={page.href}
          className={styles.page}
          aria-label={`Open ${page.name}`}
          title={`Open ${page.name}`}
        >
          <ChevronRight size={14} aria-hidden />
        </UiLink>
      )}
    </Row>
  );
}
