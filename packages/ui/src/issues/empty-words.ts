import type { IssueView } from "./issue-view-state.ts";

export interface EmptyWords {
  title: string;
  body: string;
}

export interface EmptyList {
  view: IssueView;
  /** Issues before view, filters and search. */
  total: number;
  truncated: boolean;
  query: string;
  filtered: boolean;
  noIssues?: EmptyWords;
}

const NO_ISSUES: EmptyWords = {
  title: "No issues yet",
  body: "Press C to create one, then assign it to a person or an agent with the same gesture. Issues synced from a tracker appear here alongside native ones.",
};

const EMPTY_VIEW: Record<IssueView, EmptyWords> = {
  all: { title: "No issues yet", body: "Press C to create one." },
  agents: {
    title: "No agent is working on an issue right now",
    body: "Issues appear here while an agent works on them, with how long it has been running.",
  },
  assigned: {
    title: "Nothing assigned to you",
    body: "Switch to All issues to see what the workspace is working on.",
  },
  active: {
    title: "No active issues",
    body: "Issues in Todo, In Progress and In Review show here.",
  },
  backlog: { title: "Nothing in the backlog", body: "Issues nobody has started show here." },
};

/** Why a list has no rows. */
export function emptyWords(list: EmptyList): EmptyWords {
  const { view, total, truncated, query, filtered, noIssues = NO_ISSUES } = list;
  if (query.trim() !== "") {
    const count = `${total}${truncated ? "+" : ""} ${total === 1 && !truncated ? "issue" : "issues"}`;
    return {
      title: `Nothing matches “${query}”`,
      body: `${count} in this workspace. Press Escape to clear the filter.`,
    };
  }
  if (total === 0) return noIssues;
  if (filtered) {
    return {
      title: "No issues match these filters",
      body: "Try a different view, or clear filters to see everything.",
    };
  }
  return EMPTY_VIEW[view];
}
