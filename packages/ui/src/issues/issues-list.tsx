import type { IssueRow } from "@quillmere/schema/procedures/issues.ts";
import {
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  useCallback,
  useEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { useShellCommand } from "../keyboard/shell-command.ts";
import { isComposing, isTextField } from "../keyboard/typing.ts";
import { issueHref } from "../links/hrefs.ts";
import { ContextMenuArea } from "../menus/context-menu.tsx";
import type { Spot } from "../menus/popover.tsx";
import { useScrollFocused } from "../screen/list-keys.ts";
import { BulkBar } from "./bulk-bar.tsx";
import { CreateRow } from "./create-row.tsx";
import { DeleteIssuesDialog } from "./delete-issues-dialog.tsx";
import type { EmptyWords } from "./empty-words.ts";
import { HonestState } from "./honest-state.tsx";
import { IssueBoard } from "./issue-board.tsx";
import { isFiltered } from "./issue-filters.ts";
import type { KeyAction, PropertyField } from "./issue-keys.ts";
import { issueMenu } from "./issue-menu.ts";
import { IssueTable } from "./issue-table.tsx";
import {
  DEFAULT_ISSUE_STATE,
  DEFAULT_VIEWS,
  type IssueView,
  VIEW_LABEL,
} from "./issue-view-state.ts";
import { IssuesHeader } from "./issues-header.tsx";
import { useIssuesHost } from "./issues-host.tsx";
import styles from "./issues-list.module.css";
import { useNewIssueEvent } from "./new-issue-event.ts";
import { PropertyMenu } from "./property-menu.tsx";
import { ShortcutSheet } from "./shortcut-sheet.tsx";
import { useIssueListKeys } from "./use-issue-list-keys.ts";
import { type IssuesListData, useIssuesList } from "./use-issues-list.ts";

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

/** What lies over the list. */
type Layer =
  | { kind: "property"; field: PropertyField; at: Spot }
  | { kind: "delete"; issues: readonly IssueRow[] }
  | { kind: "help" };

/** Issues to walk through, select and change, all of it by keys too. */
export function IssuesList(props: IssuesListProps) {
  const { payload, places, now, writes, views = DEFAULT_VIEWS, viewLabels, noIssues } = props;
  const { onDispatch, footer, title, isPart, scope, viewBar, newIssueTeam } = props;
  const { blocked = false, filterKey = false, showLayoutSwitch = true } = props;
  const { open, openInNewTab, openEntries } = useIssuesHost();
  const list = useIssuesList(props);
  const { state, query, change, rows, runs, groups, focus, selection, targets } = list;
  const { focused } = focus;
  const focusedId = focused?.entityId;
  const isBoard = state.layout === "board";
  // Somebody else may have deleted what was selected.
  const isSelecting = selection.ids.size > 0 && targets.length > 0;

  const [layer, setLayer] = useState<Layer>();
  const [isCreating, setCreating] = useState(props.initialCreating ?? false);
  const [isSearching, setSearching] = useState(state.q !== "");
  const [isFilterOpen, setFilterOpen] = useState(false);
  const searchField = useRef<HTMLInputElement>(null);
  const pressedAt = useRef<Spot>(undefined);
  const titleField = useRef<HTMLInputElement>(null);
  const create = useCallback(() => {
    setCreating(true);
    titleField.current?.focus();
  }, []);
  useShellCommand("new-issue", create);
  useNewIssueEvent(create);
  useScrollFocused(focusedId);
  // Another search, filter or layout moves the rows: nobody changes an issue that is out of sight.
  const lookedAt = useRef(state);
  useEffect(() => {
    if (lookedAt.current !== state) focusedRow()?.scrollIntoView({ block: "nearest" });
    lookedAt.current = state;
  }, [state]);

  const search = useCallback(() => {
    setSearching(true);
    searchField.current?.focus();
  }, []);
  useShellCommand("find", search);
  const { countOf } = list;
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
  const openProperty = (field: PropertyField, at: Spot) =>
    setLayer({ kind: "property", field, at });
  const askDelete = () => setLayer({ kind: "delete", issues: targets });

  /** One level at each press. */
  const backOut = () => {
    if (isCreating) setCreating(false);
    else if (selection.ids.size > 0) selection.clear();
    else if (state.q !== "") change({ q: "" });
    else if (isSearching) setSearching(false);
    else if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  };

  const act = (action: KeyAction) => {
    switch (action.kind) {
      case "escape":
        return backOut();
      case "move":
        return focus.move(action.delta);
      case "edge":
        return action.to === "first" ? focus.focusFirst() : focus.focusLast();
      case "open":
        return focused && open(issueHref(focused));
      case "openInNewTab":
        return focused && openInNewTab?.(issueHref(focused));
      case "toggleSelect":
        return focused && selection.toggle(focused.entityId);
      case "selectAll":
        return selection.selectAll();
      case "picker":
        return openProperty(action.field, besideFocused());
      case "dispatch":
        return onDispatch?.(targets);
      case "delete":
        return askDelete();
      case "create":
        return setCreating(true);
      case "search":
        return search();
      case "filter":
        return setFilterOpen(true);
      case "layout":
        return change({ layout: isBoard ? "list" : "board" });
      case "help":
        return setLayer({ kind: "help" });
    }
  };
  useIssueListKeys(
    { blocked, filterKey, hasTargets: targets.length > 0, hasTabs: openInNewTab !== undefined },
    act,
  );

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
        onProperty: (field) => openProperty(field, pressedAt.current ?? besideFocused()),
        onDispatch: () => onDispatch?.(targets),
        onDelete: askDelete,
      })
    : [];

  /** In a field of the list Escape does the same, instead of only leaving it. */
  const pressInField = (event: KeyboardEvent<HTMLElement>) => {
    const { key, target, currentTarget } = event;
    const isOwnField = isTextField(target) && currentTarget.contains(target);
    if (blocked || key !== "Escape" || !isOwnField || isComposing(event)) return;
    event.preventDefault();
    backOut();
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys of the fields in it
    <div className={styles.screen} onKeyDown={pressInField}>
      <IssuesHeader
        title={title}
        isPart={isPart}
        bar={bar}
        state={state}
        isFilterOpen={isFilterOpen}
        isSearching={isSearching}
        searchField={searchField}
        onChange={change}
        views={countedViews}
        onView={switchView}
        projects={places.projects}
        isScoped={scope !== undefined}
        showLayoutSwitch={showLayoutSwitch}
        onFilterOpen={setFilterOpen}
        onSearch={search}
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
          field={titleField}
          draftKey={props.draftKey}
          projectEntityId={scope?.projectEntityId}
          teamEntityId={newIssueTeam}
          onCreated={(issue, isAwaited) => {
            list.addCreated(issue);
            if (!isAwaited) return;
            setCreating(false);
            focus.focusOn(issue.entityId);
            open(issueHref(issue));
          }}
        />
      )}
      {groups.length > 0 && (
        <ContextMenuArea
          label={`${focused?.ref} actions`}
          className={`${styles.issues} ${isSelecting ? styles.underBar : ""}`}
          entries={menu}
          onOpen={openMenu}
        >
          {isBoard ? (
            <IssueBoard groups={groups} runs={runs} now={now} focusedId={focusedId} />
          ) : (
            <IssueTable
              {...list.marks}
              groups={groups}
              runs={runs}
              now={now}
              focusedId={focusedId}
              onDispatch={onDispatch}
              dispatchLabel={props.dispatchLabel}
              muteAgentMarks={props.muteAgentMarks}
              projects={scope || state.group === "project" ? undefined : places.projects}
              selected={selection.ids}
              collapsed={list.collapsed}
              onCollapse={list.toggleGroup}
              onCreate={create}
              onFocus={focus.focusOn}
              onToggle={selection.toggle}
              onExtend={selection.extendTo}
            />
          )}
        </ContextMenuArea>
      )}
      {isSelecting && (
        <BulkBar
          count={targets.length}
          onDispatch={() => onDispatch?.(targets)}
          onAssignToMe={() => void list.apply("assignee", payload.identity.principalId)}
          onDelete={askDelete}
          onClear={selection.clear}
        />
      )}
      {footer}
      {layer?.kind === "property" && targets.length > 0 && (
        <PropertyMenu
          places={places}
          targets={targets}
          field={layer.field}
          at={layer.at}
          onApply={(choice) => void list.apply(layer.field, choice)}
          onClose={() => setLayer(undefined)}
        />
      )}
      {layer?.kind === "delete" && (
        <DeleteIssuesDialog
          issues={layer.issues}
          remove={writes.remove}
          onDeleted={list.dropDeleted}
          onClose={() => setLayer(undefined)}
        />
      )}
      {layer?.kind === "help" && <ShortcutSheet onClose={() => setLayer(undefined)} />}
    </div>
  );
}

const issueAt = (target: EventTarget) =>
  target instanceof Element
    ? target.closest("[data-issue]")?.getAttribute("data-issue")
    : undefined;

const focusedRow = () => document.querySelector("[data-issue][data-focused]");

/** Where a menu opens that a key asked for. */
function besideFocused(): Spot {
  const row = focusedRow()?.getBoundingClientRect();
  return row ? { x: row.left + 56, y: row.bottom + 4 } : { x: 96, y: 96 };
}
