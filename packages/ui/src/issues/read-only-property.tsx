import { PRIORITY_LABEL } from "@quillmere/schema/issues.ts";
import type { IssueRow } from "@quillmere/schema/procedures/issues.ts";
import { ArrowUpRight } from "lucide-react";
import { SecondaryLink } from "../controls/button-link.tsx";
import { LabelPill } from "../controls/pill.tsx";
import { PriorityIcon } from "../controls/priority-icon.tsx";
import { StatusIcon } from "../controls/status-icon.tsx";
import { PrincipalAvatar } from "../marks/principal-avatar.tsx";
import type { PropertyField } from "./issue-keys.ts";
import styles from "./property-menu.module.css";
import { trackerName } from "./tracker-name.ts";

export interface ReadOnlyPropertyProps {
  field: PropertyField;
  targets: readonly IssueRow[];
}

/** The value, who owns it and where it can be changed. */
export function ReadOnlyProperty({ field, targets }: ReadOnlyPropertyProps) {
  const owner = ownerOf(targets);
  const only = targets.length === 1 ? targets[0] : undefined;
  return (
    <div className={styles.readOnly}>
      {only && (
        <p className={styles.value}>
          <Value field={field} issue={only} />
        </p>
      )}
      <p>
        {field === "label"
          ? `Labels are synced from ${owner}. Quillmere has no native label vocabulary yet, so there is nothing here to change — only to read.`
          : `${only ? `${only.ref} is` : `${targets.length} of these issues are`} synced from ${owner}. That system owns this field; Quillmere reads it and has no write path back, so changing it here would put a value on screen that ${owner} never agreed to.`}
      </p>
      {only?.url && (
        <SecondaryLink href={only.url}>
          Change it in {owner}
          <ArrowUpRight size={14} />
        </SecondaryLink>
      )}
    </div>
  );
}

function ownerOf(targets: readonly IssueRow[]): string {
  const providers = new Set(targets.flatMap(({ provider }) => provider ?? []));
  const [provider] = providers;
  return provider !== undefined && providers.size === 1 ? trackerName(provider) : "the tracker";
}

function Value({ field, issue }: { field: PropertyField; issue: IssueRow }) {
  const { status, statusCategory, priority, priorityLabel, assignee, labels } = issue;
  switch (field) {
    case "status":
      return (
        <>
          <StatusIcon category={statusCategory} label={status} /> {status}
        </>
      );
    case "priority":
      return (
        <>
          <PriorityIcon priority={priority} /> {priorityLabel ?? PRIORITY_LABEL[priority]}
        </>
      );
    case "assignee":
      if (!assignee) return "Unassigned";
      return (
        <>
          <PrincipalAvatar kind={assignee.kind} name={assignee.name} /> {assignee.name}
        </>
      );
    case "project":
      return issue.projectEntityId ? "In a project" : "No project";
    case "team":
      return issue.teamEntityId ? "On a team" : "No team";
    case "label":
      if (labels.length === 0) return "No labels";
      return labels.map((label) => <LabelPill key={label} label={label} />);
  }
}
