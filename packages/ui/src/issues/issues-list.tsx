import type { IssueRow } from "@quillmere/schema/procedures/issues.ts";
import { type KeyboardEvent, type ReactNode, useCallback, useMemo } from "react";
import { isComposing, isTextField } from "../keyboard/typing.ts";
import { issueHref } from "../links/hrefs.ts";
import { BulkBar } from "./bulk-bar.tsx";
import { CreateRow } from "./create-row.tsx";
import type { EmptyWords } from "./empty-words.ts";
import { useFocusedRowInSight } from "./focused-row.ts";
import { HonestState } from "./honest-state.tsx";
import { isFiltered } from "./issue-filters.ts";
import { IssueLayers } from "./issue-layers.tsx";
import { issueListDeeds } from "./issue-list-deeds.ts";
import { IssueRows } from "./issue-rows.tsx";
import {
  DEFAULT_ISSUE_STATE,
  DEFAULT_VIEWS,
  type IssueView,
  VIEW_LABEL,
} from "./issue-view-state.ts";
import { IssuesHeader } from "./issues-header.tsx";
import { useIssuesHost } from "./issues-host.tsx";
import styles from "./issues-list.module.css";
import { useIssueListKeys } from "./use-issue-list-keys.ts";
import { type IssuesListData, useIssuesList } from "./use-issues-list.ts";
import { useOpenParts } from "./use-open-parts.ts";

export interface IssuesListProps extends IssuesListData {
  /** "Issues", unless the page says otherwise. */
  title?: string;
  /** The list stands below the title of an object's page. */
  isPart?: boolean;
  /** The same list for as long as the screen is; its names too. */
  views?: readonly IssueView[];
  /** Names in place of the usual ones. */
  viewLabels?: Readonly<Partial<Record<IssueView, string>>>;
  /** Stands after the title, given how the list is looked at. A project's list has none. */
  viewBar?: (query: Readonly<Record<string, string>>) => ReactNode;
  /** New issues belong to this team. */
  newIssueTeam?: string;
  /** The place of half-written words in this workspace. */
  draftKey: string;
  /** What a workspace without issues says. */
  noIssues?: EmptyWords;
  /** Starts work of an agent. The same function for as long as the list is. */
  onDispatch?: (issues: readonly IssueRow[]) => void;
  /** Names what `onDispatch` does, in a row. */
  dispatchLabel?: string;
  /** Agents' marks keep to the quiet ink until their row is focused or selected. */
  muteAgentMarks?: boolean;
  /** "List" and "Board" stand in the header too. */
  showLayoutSwitch?: boolean;
  /** F opens the filters. */
  filterKey?: boolean;
  /** The list takes no keys. */
  blocked?: boolean;
  /** The list opens with a new issue begun. */
  initialCreating?: boolean;
  footer?: ReactNode;
}

/** Issues to walk through, select and change, all of it by keys too. */
export function IssuesList(props: IssuesListProps) {
  const { payload, places, now, writes, views = DEFAULT_VIEWS, viewLabels, noIssues } = props;
  const { onDispatch, footer, title, isPart, scope, viewBar, newIssueTeam } = props;
  const { blocked = false, filterKey = false, showLayoutSwitch = true } = props;
  const host = useIssuesHost();
  const list = useIssuesList(props);
  const { state, query, change, countOf, rows, groups, focus, selection, targets } = list;
  const parts = useOpenParts({
    isCreating: props.initialCreating ?? false,
    isSearching: state.q !== "",
  });
  const { isCreating, create } = parts;
  const deeds = issueListDeeds({ list, parts, host, onDispatch });
  useIssueListKeys(
    {
      blocked,
      filterKey,
      hasTargets: targets.length > 0,
      hasTabs: host.openInNewTab !== undefined,
    },
    deeds.act,
  );
  useFocusedRowInSight(focus.focused?.entityId, state);

  const countedViews = useMemo(
    () =>
      views.map((value) => ({
        value,
        label: viewLabels?.[value] ?? VIEW_LABEL[value],
        count: countOf(value),
      })),
    [views, viewLabels, countOf],
  );
  const bar = useMemo(() => !scope && viewBar?.(query), [scope, viewBar, query]);
  const { focusFirst } = focus;
  const switchView = useCallback(
    (show: IssueView) => {
      change({ show });
      focusFirst();
    },
    [change, focusFirst],
  );

  /** In a field of the list Escape does the same, instead of only leaving it. */
  const pressInField = (event: KeyboardEvent<HTMLElement>) => {
    const { key, target, currentTarget } = event;
    const isOwnField = isTextField(target) && currentTarget.contains(target);
    if (blocked || key !== "Escape" || !isOwnField || isComposing(event)) return;
    event.preventDefault();
    deeds.backOut();
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys of the fields in it
    <div className={styles.screen} onKeyDown={pressInField}>
      <IssuesHeader
        title={title}
        isPart={isPart}
        bar={bar}
        state={state}
        isFilterOpen={parts.isFilterOpen}
        isSearching={parts.isSearching}
        searchField={parts.searchField}
        onChange={change}
        views={countedViews}
        onView={switchView}
        projects={places.projects}
        isScoped={scope !== undefined}
        showLayoutSwitch={showLayoutSwitch}
        onFilterOpen={parts.setFilterOpen}
        onSearch={parts.search}
        onCreate={create}
      />
      <HonestState
        payload={payload}
        view={state.show}
        isEmpty={groups.length === 0 && !isCreating}
        total={rows.length}
        query={state.q}
        filtered={isFiltered(state)}
        noIssues={noIssues}
        onClearFilters={() => {
          const { assignee, run, project } = DEFAULT_ISSUE_STATE;
          change({ assignee, run, project });
        }}
      />
      {isCreating && (
        <CreateRow
          create={writes.create}
          now={now}
          field={parts.titleField}
          draftKey={props.draftKey}
          projectEntityId={scope?.projectEntityId}
          teamEntityId={newIssueTeam}
          onCreated={(issue, isAwaited) => {
            list.addCreated(issue);
            if (!isAwaited) return;
            parts.setCreating(false);
            focus.focusOn(issue.entityId);
            host.open(issueHref(issue));
          }}
        />
      )}
      {groups.length > 0 && (
        <IssueRows
          list={list}
          deeds={deeds}
          now={now}
          projects={scope || state.group === "project" ? undefined : places.projects}
          onCreate={create}
          onDispatch={onDispatch}
          dispatchLabel={props.dispatchLabel}
          muteAgentMarks={props.muteAgentMarks}
        />
      )}
      {list.isSelecting && (
        <BulkBar
          count={targets.length}
          onDispatch={deeds.dispatch}
          onAssignToMe={() => void list.apply("assignee", payload.identity.principalId)}
          onDelete={deeds.askDelete}
          onClear={selection.clear}
        />
      )}
      {footer}
      <IssueLayers list={list} parts={parts} places={places} remove={writes.remove} />
    </div>
  );
}
