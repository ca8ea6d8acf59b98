import type { SavedView } from "@quillmere/schema/procedures/views.ts";
import { type ReactNode, useState } from "react";
import { ConfirmDialog } from "../dialogs/confirm.tsx";
import { trackerName } from "../issues/tracker-name.ts";
import { ContextMenuArea } from "../menus/context-menu.tsx";
import type { MenuEntry } from "../menus/entries.ts";
import { viewHref } from "../saved-views/saved-views.ts";
import { useForgetTab } from "../tabs/use-forget-tab.ts";
import { type RowTarget, useObjectHost } from "./host.tsx";
import styles from "./row-menus.module.css";

const WRITES = {
  project: { archive: "projects.archive", remove: "projects.remove" },
  team: { archive: "teams.archive", remove: "teams.remove" },
} as const;

interface RowMenuProps {
  target: RowTarget;
  children: ReactNode;
}

/** The menu that the app gives a project's or a team's row, if it gives one. */
export function HostRowMenu(props: RowMenuProps) {
  const { RowMenu, openEntries } = useObjectHost();
  if (RowMenu) return <RowMenu {...props} />;
  return openEntries ? <ProjectTeamMenu {...props} openEntries={openEntries} /> : props.children;
}

interface ProjectTeamMenuProps extends RowMenuProps {
  /** Begins the menu. */
  openEntries: (href: string) => MenuEntry[];
}

/** A right click on a project's or a team's row archives and deletes it. */
function ProjectTeamMenu({ target, openEntries, children }: ProjectTeamMenuProps) {
  const { kind, row } = target;
  const { entityId, name, archived } = row;
  const { write, refresh } = useObjectHost();
  const forgetTab = useForgetTab();
  const href = `/${kind}s/${entityId}`;
  const [error, setError] = useState<string>();
  const [isDeleting, setDeleting] = useState(false);

  const archive = async () => {
    setError(undefined);
    const written = await write(WRITES[kind].archive, { entityId, archived: !archived });
    if (written.ok) refresh();
    else setError(written.error);
  };
  const remove = async () => {
    const written = await write(WRITES[kind].remove, { entityId });
    if (!written.ok) return written.error;
    forgetTab(href);
    refresh();
    return null;
  };

  return (
    <div>
      <ContextMenuArea
        label={`${name} actions`}
        entries={[
          ...openEntries(href),
          "separator",
          { label: archived ? "Unarchive" : "Archive", onSelect: () => void archive() },
          { label: `Delete ${kind}…`, danger: true, onSelect: () => setDeleting(true) },
        ]}
      >
        {children}
      </ContextMenuArea>
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
      <ConfirmDialog
        open={isDeleting}
        title={`Delete ${name}?`}
        body={whatStays(target)}
        confirmLabel={`Delete ${kind}`}
        onConfirm={remove}
        onClose={() => setDeleting(false)}
      />
    </div>
  );
}

function whatStays({ kind, row: { provider } }: RowTarget): string {
  if (kind === "team") return "Its members and their work stay.";
  const stays = "Its issues stay, in no project.";
  return provider
    ? `${stays} It stays in ${trackerName(provider)}, and later syncs will not bring it back here.`
    : stays;
}

export interface SavedViewMenuProps {
  view: SavedView;
  /** Begin the menu. */
  entries: readonly MenuEntry[];
  /** Answers why it was refused. */
  onDelete: (id: string) => Promise<string | null>;
  children: ReactNode;
}

/** A right click on a saved view's row deletes it, if the reader made it. */
export function SavedViewMenu({ view, entries, onDelete, children }: SavedViewMenuProps) {
  const { id, name, mine, ownerName = "a teammate", scope } = view;
  const forgetTab = useForgetTab();
  const [isDeleting, setDeleting] = useState(false);
  const remove = async () => {
    const refusal = await onDelete(id);
    if (refusal === null) forgetTab(viewHref(view));
    return refusal;
  };
  return (
    <ContextMenuArea
      label={`${name} actions`}
      entries={[
        ...entries,
        "separator",
        mine
          ? { label: "Delete view…", danger: true, onSelect: () => setDeleting(true) }
          : { note: `Shared by ${ownerName}. Only they can delete it.` },
      ]}
    >
      {children}
      <ConfirmDialog
        open={isDeleting}
        title={`Delete ${name}?`}
        body={
          scope === "shared"
            ? "It goes for everyone it is shared with. What it shows stays."
            : "What it shows stays."
        }
        confirmLabel="Delete view"
        onConfirm={remove}
        onClose={() => setDeleting(false)}
      />
    </ContextMenuArea>
  );
}
