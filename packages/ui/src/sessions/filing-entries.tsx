import { NoProjectSquare, ProjectSquare, TeamMark } from "../marks/project-square.tsx";
import type { MenuEntry } from "../menus/entries.ts";
import type { SessionFiling } from "./sidebar-session.ts";

export interface FilingPlace {
  entityId: string;
  name: string;
  archived: boolean;
  /** Of a project, in degrees. */
  hue?: number | null;
}

export type FilingKind = keyof SessionFiling;

/** Files the session there, or into none. */
export type FileInto = (kind: FilingKind, entityId: string | null) => void;

/** "Project" and "Team", with where the session is now. */
export function sessionFilingSubmenus(
  filing: SessionFiling | undefined,
  places: Record<FilingKind, readonly FilingPlace[]>,
  file: FileInto,
): MenuEntry[] {
  return [
    {
      label: "Project",
      submenu: filingChoices("project", places.project, filing?.project, file),
    },
    { label: "Team", submenu: filingChoices("team", places.team, filing?.team, file) },
  ];
}

const NONE = {
  project: { label: "No project", note: "No projects yet. Add one from Projects." },
  team: { label: "No team", note: "No teams yet. Add one from Teams." },
} as const satisfies Record<FilingKind, { label: string; note: string }>;

function filingChoices(
  kind: FilingKind,
  places: readonly FilingPlace[],
  current: string | null | undefined,
  file: FileInto,
): MenuEntry[] {
  const { label, note } = NONE[kind];
  const open = places.filter(({ archived }) => !archived);
  const none: MenuEntry = {
    label,
    icon: kind === "project" ? <NoProjectSquare /> : <TeamMark />,
    checked: !current,
    onSelect: () => file(kind, null),
  };
  if (open.length === 0) return [none, { note }];
  return [
    none,
    "separator",
    ...open.map(({ entityId, name, hue }) => ({
      label: name,
      icon: kind === "project" ? <ProjectSquare hue={hue} /> : <TeamMark name={name} />,
      checked: entityId === current,
      onSelect: () => file(kind, entityId),
    })),
  ];
}
