import type { DocRecord } from "@quillmere/schema/procedures/docs.ts";
import { ChevronRight, Circle, FileText, SquareDashed } from "lucide-react";
import { useState } from "react";
import { PlainButton } from "../controls/plain-button.tsx";
import { docHref } from "../links/hrefs.ts";
import { UiLink } from "../links/link.tsx";
import { ProjectSquare } from "../marks/project-square.tsx";
import { DocMenu } from "./doc-menu.tsx";
import {
  type DocGrouping,
  docTitle,
  groupsFor,
  type KnowledgeProject,
  type KnowledgeTeam,
  pagesOf,
  type SpaceGroup,
} from "./knowledge-model.ts";
import styles from "./space-tree.module.css";

export interface SpaceTreeProps {
  docs: readonly DocRecord[];
  groupBy: DocGrouping;
  projects: readonly KnowledgeProject[];
  teams: readonly KnowledgeTeam[];
}

/** The docs by team or by project, each page under the one that it belongs to. */
export function SpaceTree({ docs, groupBy, projects, teams }: SpaceTreeProps) {
  const [closed, setClosed] = useState<ReadonlySet<string>>(new Set());
  const groups = groupsFor(docs, groupBy, groupBy === "team" ? teams : projects);
  return groups.map((group) => {
    const key = `${groupBy}:${group.key}`;
    const isOpen = !closed.has(key);
    const toggle = () => {
      const next = new Set(closed);
      if (isOpen) next.add(key);
      else next.delete(key);
      setClosed(next);
    };
    return (
      <section key={key} aria-label={`${group.name} docs`} className={styles.group}>
        <PlainButton className={styles.space} aria-expanded={isOpen} onClick={toggle}>
          <SpaceMark group={group} />
          <span>{group.name}</span>
          <ChevronRight size={14} />
        </PlainButton>
        {isOpen &&
          pagesOf(group.docs).map(({ doc, isChild }) => (
            <DocMenu key={doc.entityId} doc={doc}>
              <UiLink href={docHref(doc)} className={styles.page} data-child={isChild || undefined}>
                <FileText size={14} />
                <span>{docTitle(doc)}</span>
              </UiLink>
            </DocMenu>
          ))}
      </section>
    );
  });
}

function SpaceMark({ group: { place } }: { group: SpaceGroup }) {
  if (!place) return <SquareDashed size={14} />;
  return "hue" in place ? <ProjectSquare hue={place.hue} /> : <Circle size={14} />;
}
