import { RUN_LABEL, type RunState } from "../session-state/run-state.ts";

export const VIEW_LABEL = {
  all: "All issues",
  agents: "Active agents",
  assigned: "My issues",
  active: "Active",
  backlog: "Backlog",
} as const;
export type IssueView = keyof typeof VIEW_LABEL;
/** What a list offers, unless its screen has others. */
export const DEFAULT_VIEWS: readonly IssueView[] = ["all", "agents", "assigned"];

export const GROUP_BY_LABEL = {
  priority: "Priority",
  status: "Status",
  project: "Project",
  none: "No grouping",
} as const;
export type IssueGrouping = keyof typeof GROUP_BY_LABEL;

export const ORDER_BY_LABEL = {
  updated: "Last updated",
  priority: "Priority",
  ref: "ID",
  title: "Title",
} as const;
export type IssueOrder = keyof typeof ORDER_BY_LABEL;

type IssueLayout = "list" | "board";

/** The project filter's value for issues in no project, and the key of their group. */
export const NO_PROJECT = "none";

/** What narrows a list beside its view and its search. */
export interface IssueFilters {
  assignee: "any" | "human" | "agent";
  run: "any" | RunState;
  /** A project's entity id, or `NO_PROJECT`; null for every one. */
  project: string | null;
}

/** How one list of issues is looked at. */
export interface IssueViewState extends IssueFilters {
  show: IssueView;
  group: IssueGrouping;
  order: IssueOrder;
  layout: IssueLayout;
  q: string;
}

export const DEFAULT_ISSUE_STATE: IssueViewState = {
  show: "all",
  group: "status",
  order: "updated",
  layout: "list",
  assignee: "any",
  run: "any",
  project: null,
  q: "",
};

/** An address's query, or the stored query of a saved view. */
type QueryKeys = URLSearchParams | Readonly<Record<string, string | readonly string[] | undefined>>;

/** Whatever a key may not say reads as its default. */
export function parseIssueState(query: QueryKeys): IssueViewState {
  const read = (key: string) => valueIn(query, key);
  const known = <Word extends string>(key: string, words: readonly Word[], otherwise: Word) =>
    words.find((word) => word === read(key)) ?? otherwise;
  const { show, group, order, layout, assignee, run } = DEFAULT_ISSUE_STATE;
  return {
    show: known("show", keysOf(VIEW_LABEL), show),
    group: known("group", keysOf(GROUP_BY_LABEL), group),
    order: known("order", keysOf(ORDER_BY_LABEL), order),
    layout: known("layout", ["list", "board"], layout),
    assignee: known("assignee", ["any", "human", "agent"], assignee),
    run: known("run", ["any", ...keysOf(RUN_LABEL)], run),
    project: read("project") ?? null,
    q: read("q") ?? "",
  };
}

/** Only what differs from the defaults. */
export function issueStateQuery(state: IssueViewState): Record<string, string> {
  const written = { ...state, q: state.q.trim() };
  const keys = ["show", "assignee", "run", "project", "q", "group", "order", "layout"] as const;
  return Object.fromEntries(
    keys.flatMap((key): [string, string][] => {
      const value = written[key];
      return value === null || value === DEFAULT_ISSUE_STATE[key] ? [] : [[key, value]];
    }),
  );
}

function valueIn(query: QueryKeys, key: string): string | undefined {
  const value = query instanceof URLSearchParams ? query.get(key) : query[key];
  const first = typeof value === "string" ? value : value?.[0];
  return first?.trim() || undefined;
}

/** `Object.keys`, with the names that the record is known to have. */
export function keysOf<Key extends string>(record: Readonly<Record<Key, unknown>>): Key[] {
  const keys: Key[] = [];
  for (const key in record) keys.push(key);
  return keys;
}
