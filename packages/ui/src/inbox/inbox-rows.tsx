import type { InboxRow } from "@quillmere/schema/inbox.ts";
import { useCallback, useEffect, useRef, useState } from "react";
import { PlainButton } from "../controls/plain-button.tsx";
import { ContextMenuArea } from "../menus/context-menu.tsx";
import type { MenuEntry } from "../menus/entries.ts";
import { activitySummary, headline, nameIn, type Roster } from "./inbox-model.ts";
import { InboxRowItem } from "./inbox-row.tsx";
import styles from "./inbox-rows.module.css";
import { focusOpenBox, focusOpenRow } from "./open-row.ts";
import type { useInboxBox } from "./use-inbox-box.ts";

export interface InboxRowsProps {
  inbox: ReturnType<typeof useInboxBox>;
  label: string | undefined;
  roster: Roster;
  entriesOf: (row: InboxRow) => MenuEntry[];
  /** What to say in place of rows. */
  nothing: { title: string; body?: string };
}

/** The rows that scroll, with one menu for all of them. */
export function InboxRows({ inbox, label, roster, entriesOf, nothing }: InboxRowsProps) {
  const { state, update, shown, current, activity } = inbox;
  const [menuKey, setMenuKey] = useState<string>();
  const menuRow = shown.find(({ key }) => key === menuKey);
  const list = useCurrentInView(current?.key);
  const select = useCallback((selectedKey: string) => update({ selectedKey }), [update]);
  return (
    <ContextMenuArea
      className={styles.rows}
      label={
        menuRow ? `${headline(menuRow, nameIn(roster, menuRow.actorPrincipalId))}: actions` : ""
      }
      entries={menuRow ? entriesOf(menuRow) : []}
      onOpen={(click) => {
        if (!isOnRow(click.target)) click.preventDefault();
      }}
    >
      <ul ref={list} aria-label={`${label} items`}>
        {activity.length > 0 && (
          <li>
            <ActivityFold {...inbox} />
          </li>
        )}
        {shown.map((row) => (
          <InboxRowItem
            key={row.key}
            row={row}
            roster={roster}
            isCurrent={row === current}
            isDeleted={state.box === "deleted"}
            onSelect={select}
            onMenu={setMenuKey}
          />
        ))}
      </ul>
      {shown.length === 0 && activity.length === 0 && (
        <div className={styles.nothing}>
          <p>{nothing.title}</p>
          {nothing.body && <p className={styles.body}>{nothing.body}</p>}
        </div>
      )}
    </ContextMenuArea>
  );
}

const isOnRow = (target: EventTarget) =>
  target instanceof Element && target.closest("[data-inbox-row]") !== null;

/** What agents did stands behind one line, until somebody wants to see it. */
function ActivityFold({ activity, isUnfolded, state, update }: InboxRowsProps["inbox"]) {
  const isAlwaysOpen = state.filter === "sessions";
  return (
    <PlainButton
      className={styles.fold}
      aria-expanded={isUnfolded}
      disabled={isAlwaysOpen}
      onClick={() => update({ isActivityShown: !state.isActivityShown })}
    >
      <b>Around the workspace</b>
      <span>{activitySummary(activity)}</span>
      {!isAlwaysOpen && <i>{isUnfolded ? "Hide" : "Show"}</i>}
    </PlainButton>
  );
}

/**
 * The open row is in view. It has the page's focus, too, unless that is somewhere else for a reason:
 * what was pressed may have gone with the row before.
 */
function useCurrentInView(key: string | undefined) {
  const list = useRef<HTMLUListElement>(null);
  useEffect(() => {
    const focused = document.activeElement;
    if (key === undefined) {
      // The last row went with the focus: the other boxes are next.
      if (focused === document.body) focusOpenBox();
      return;
    }
    const row = list.current?.querySelector("[data-open-row]");
    row?.scrollIntoView({ block: "nearest" });
    const isFree = !focused || focused.contains(row ?? null) || list.current?.contains(focused);
    if (isFree) focusOpenRow();
  }, [key]);
  return list;
}
