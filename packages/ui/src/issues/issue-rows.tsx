import { type MouseEvent, useRef } from "react";
import { ContextMenuArea } from "../menus/context-menu.tsx";
import type { Spot } from "../menus/popover.tsx";
import { IssueBoard } from "./issue-board.tsx";
import type { IssueListDeeds } from "./issue-list-deeds.ts";
import { issueMenu } from "./issue-menu.ts";
import styles from "./issue-rows.module.css";
import { IssueTable, type IssueTableProps } from "./issue-table.tsx";
import { useIssuesHost } from "./issues-host.tsx";
import type { LookedAtIssues } from "./use-issues-list.ts";

export interface IssueRowsProps
  extends Pick<
    IssueTableProps,
    "now" | "projects" | "onCreate" | "onDispatch" | "dispatchLabel" | "muteAgentMarks"
  > {
  list: LookedAtIssues;
  deeds: IssueListDeeds;
}

/** The issues as a table or a board. A right click opens the menu of the one under it, or of all selected. */
export function IssueRows({ list, deeds, ...table }: IssueRowsProps) {
  const { state, runs, groups, focus, selection, targets } = list;
  const { focused } = focus;
  const { openEntries } = useIssuesHost();
  const pressedAt = useRef<Spot>(undefined);
  const openMenu = (click: MouseEvent) => {
    const id = issueAt(click.target);
    if (!id) return click.preventDefault();
    pressedAt.current = { x: click.clientX, y: click.clientY };
    if (!selection.ids.has(id)) selection.clear();
    focus.focusOn(id);
  };
  const menu = focused
    ? issueMenu(focused, targets.length, {
        openEntries,
        onProperty: (field) => deeds.openProperty(field, pressedAt.current),
        onDispatch: deeds.dispatch,
        onDelete: deeds.askDelete,
      })
    : [];
  const shown = { groups, runs, now: table.now, focusedId: focused?.entityId };
  return (
    <ContextMenuArea
      label={`${focused?.ref} actions`}
      className={`${styles.rows} ${list.isSelecting ? styles.underBar : ""}`}
      entries={menu}
      onOpen={openMenu}
    >
      {state.layout === "board" ? (
        <IssueBoard {...shown} />
      ) : (
        <IssueTable
          {...list.marks}
          {...table}
          {...shown}
          selected={selection.ids}
          collapsed={list.collapsed}
          onCollapse={list.toggleGroup}
          onFocus={focus.focusOn}
          onToggle={selection.toggle}
          onExtend={selection.extendTo}
        />
      )}
    </ContextMenuArea>
  );
}

const issueAt = (target: EventTarget) =>
  target instanceof Element
    ? target.closest("[data-issue]")?.getAttribute("data-issue")
    : undefined;
