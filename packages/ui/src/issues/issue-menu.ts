import type { IssueRow } from "@quillmere/schema/procedures/issues.ts";
import { issueHref } from "../links/hrefs.ts";
import { copyText } from "../menus/copy-text.ts";
import type { MenuEntry } from "../menus/entries.ts";
import { FIELD_TITLE, type PropertyField } from "./issue-keys.ts";

const FIELDS = ["status", "assignee", "priority", "label", "project", "team"] as const;

export interface IssueMenuDeeds {
  /** Begins the menu of everything that has an address. */
  openEntries: (href: string) => MenuEntry[];
  onProperty: (field: PropertyField) => void;
  onDispatch: () => void;
  onDelete: () => void;
}

/** What a right click on an issue offers. `count` says how many issues it is for. */
export function issueMenu(issue: IssueRow, count: number, deeds: IssueMenuDeeds): MenuEntry[] {
  const many = count > 1 ? ` ${count} issues` : "";
  return [
    ...deeds.openEntries(issueHref(issue)),
    { label: "Copy ID", onSelect: () => void copyText(issue.ref) },
    "separator",
    ...FIELDS.map((field) => ({
      label: `${FIELD_TITLE[field]}${many}…`,
      onSelect: () => deeds.onProperty(field),
    })),
    { label: `Dispatch${many}…`, onSelect: deeds.onDispatch },
    "separator",
    { label: `Delete${many}…`, danger: true, onSelect: deeds.onDelete },
  ];
}
