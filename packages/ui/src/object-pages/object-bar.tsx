import { Archive, ArchiveRestore, ChevronRight } from "lucide-react";
import type { ReactNode } from "react";
import { QuietButton } from "../controls/button.tsx";
import { QuietLink } from "../controls/button-link.tsx";
import { Tag } from "../controls/pill.tsx";
import { UiLink } from "../links/link.tsx";
import { PlaceIcon } from "../marks/place-icon.tsx";
import styles from "./object-header.module.css";

const LIST = { project: "Projects", team: "Teams" } as const;

export interface ObjectBarProps {
  kind: keyof typeof LIST;
  entityId: string;
  name: string;
  archived: boolean;
  mark?: ReactNode;
  /** In place of the name, while that is edited. */
  renaming?: ReactNode;
  /** Left out while the object is edited. */
  onArchive?: () => void;
  /** Further actions. */
  children?: ReactNode;
}

/** The first line of a project's or a team's page. */
export function ObjectBar(props: ObjectBarProps) {
  const { kind, entityId, name, archived, mark, renaming, onArchive, children } = props;
  return (
    <header className={styles.bar}>
      <UiLink href={`/${kind}s`}>{LIST[kind]}</UiLink>
      <ChevronRight size={14} />
      {renaming ?? (
        <>
          {mark}
          <h1>{name}</h1>
        </>
      )}
      {archived && <Tag>Archived</Tag>}
      <span className={styles.space} />
      <QuietLink href={`/sessions?${kind}=${entityId}`}>
        <PlaceIcon kind="sessions" />
        Sessions
      </QuietLink>
      {children}
      {onArchive && (
        <QuietButton
          onClick={onArchive}
          title={archived ? "Bring it back to the sidebar" : "Hide it from the sidebar and pickers"}
        >
          {archived ? <ArchiveRestore size={14} /> : <Archive size={14} />}
          {archived ? "Unarchive" : "Archive"}
        </QuietButton>
      )}
    </header>
  );
}
