/*
 * Plays issue trackers in memory, one object per provider, all speaking Linear's form of question
 * and answer. `answer` serves the reading side over HTTP, while `create` and `change` are called
 * directly for writes. Both kinds work on the same `issues` array, so a write shows up in the next
 * read. `#told` turns changed fields into the tracker's form and stamps the update time, which is
 * what lets a read by time find the change.
 */
import type { Member } from "@quillmere/backend/read-context.ts";
import type { IssueChange } from "@quillmere/backend/trackers/trackers.ts";
import type { LinearIssue } from "@quillmere/daemon/linear/linear-api.ts";
import {
  type IssuePriority,
  ITEM_STATUS_NAME,
  type ItemStatus,
  PRIORITY_LABEL,
} from "@quillmere/schema/issues.ts";
import { z } from "zod";

/** The only key that it takes. */
export const SCRIPTED_LINEAR_KEY = "lin_api_scripted";

/** An issue with this word in its title is refused. */
const REFUSED = /\bforbidden\b/i;

/**
 * Below the five starting issues, so even a first sync has to ask for more than one page.
 */
const PAGE = 2;
/**
 * The person behind the key. `#told` gives a member with this name the same id, so the viewer's
 * own assignments can be recognised.
 */
const VIEWER = { id: "person-1", name: "Ana Lindqvist" };

/** In the order of its numbers. */
const PRIORITIES: readonly IssuePriority[] = ["none", "urgent", "high", "normal", "low"];

/**
 * Work in progress and review share the type "started"; only the state's name tells them apart.
 */
const STATE_TYPE: Record<ItemStatus, string> = {
  backlog: "backlog",
  doing: "started",
  in_review: "started",
  done: "completed",
};

/**
 * `variables` may be missing altogether, and a first page may come with `after` null or left out.
 */
const Question = z.object({
  query: z.string(),
  variables: z
    .object({
      after: z.string().nullish(),
      filter: z.object({ updatedAt: z.object({ gte: z.string() }).optional() }).optional(),
    })
    .default({}),
});

interface ScriptedTrackerOptions {
  /** The path of its questions on the service's address. */
  path: string;
  /** Its issues' refs begin so. */
  team: string;
  /** Where its issues have their pages. */
  pages: string;
  /**
   * A function and not a fixed time, so each change is stamped with the clock's value at that
   * moment.
   */
  now(): number;
}

/** Those that the service plays, by provider. */
export function scriptedTrackers(now: () => number): ReadonlyMap<string, ScriptedTracker> {
  const linear = { path: "/linear", team: "HAR", pages: "https://linear.app/harbor/issue" };
  const jira = { path: "/jira", team: "PIER", pages: "https://harbor.example/browse" };
  // Two separate objects: the same titles at the start, but each with its own issues and numbers.
  return new Map([
    ["linear", new ScriptedTracker({ ...linear, now })],
    ["jira", new ScriptedTracker({ ...jira, now })],
  ]);
}

/** A tracker with a few issues, which speaks as Linear does. Tests add their own and change them. */
export class ScriptedTracker {
  /**
   * The live array and not a copy: what tests push or edit here is what `answer` serves.
   */
  readonly issues: LinearIssue[] = [];
  /** They are never synced. */
  readonly privateTeams = ["Board"];
  readonly #options: ScriptedTrackerOptions;

  constructor(options: ScriptedTrackerOptions) {
    this.#options = options;
    const titles = [
      "Totals are off by a cent",
      "Retry webhook deliveries",
      "Say which pier a boat lies at",
      "The console forgets its filters",
      "Send the monthly report as a PDF",
    ];
    // Five titles put the start five hours back, so the issues are from five hours to one hour
    // old.
    const start = options.now() - titles.length * 3_600_000;
    for (const [at, title] of titles.entries()) {
      // `#add` stamps the current time, so both times are set again to spread the issues out.
      const issue = this.#add({ title, status: "doing", priority: "normal" }, []);
      issue.createdAt = new Date(start + at * 3_600_000).toISOString();
      issue.updatedAt = issue.createdAt;
    }
  }

  /** Undefined for what is no question to it. */
  async answer(request: Request): Promise<Response | undefined> {
    if (new URL(request.url).pathname !== this.#options.path) return undefined;
    if (request.headers.get("authorization") !== SCRIPTED_LINEAR_KEY) {
      return Response.json(
        { errors: [{ message: "No.", extensions: { code: "AUTHENTICATION_ERROR" } }] },
        { status: 401 },
      );
    }
    const { query, variables } = Question.parse(await request.json());
    // Anything that does not ask for issues is answered as the question about the viewer, which is
    // how a new key gets tested.
    if (!query.includes("issues(")) {
      const organization = { id: "org-1", name: "Harbor" };
      return Response.json({ data: { viewer: VIEWER, organization } });
    }
    const since = variables.filter?.updatedAt?.gte ?? "";
    // Inclusive, so an issue updated at exactly the given time is sent again rather than missed.
    const changed = this.issues.filter(({ updatedAt }) => updatedAt >= since);
    const from = Number(variables.after ?? 0);
    const to = from + PAGE;
    // With five matches the pages start at 0, 2 and 4; for the last one `to` is 6, which is not
    // below 5, so reading ends.
    const pageInfo = { hasNextPage: to < changed.length, endCursor: String(to) };
    return Response.json({ data: { issues: { nodes: changed.slice(from, to), pageInfo } } });
  }

  /** Undefined for an issue that it refuses. */
  create(fields: IssueChange, members: readonly Member[]): LinearIssue | undefined {
    // Refused before `#add`, so a refused issue takes no number and leaves no gap.
    return REFUSED.test(fields.title ?? "") ? undefined : this.#add(fields, members);
  }

  /** False for an issue that it does not know, and for a title that it refuses. */
  change(id: string, fields: IssueChange, members: readonly Member[]): boolean {
    const issue = this.issues.find((known) => known.id === id);
    // Both checks come before the assignment, so a refused change leaves the issue untouched, its
    // update time included.
    if (!issue || REFUSED.test(fields.title ?? "")) return false;
    Object.assign(issue, this.#told(fields, members));
    return true;
  }

  #add(fields: IssueChange, members: readonly Member[]): LinearIssue {
    const { team, pages } = this.#options;
    // Numbers follow from the count, which stays unique as long as issues are only added and never
    // removed.
    const number = this.issues.length + 1;
    const told = this.#told(fields, members);
    // The defaults come first and `told` last, so any field that was given wins over its default.
    const issue: LinearIssue = {
      id: `issue-${number}`,
      identifier: `${team}-${number}`,
      title: "",
      url: `${pages}/${team}-${number}`,
      priority: 0,
      priorityLabel: PRIORITY_LABEL.none,
      createdAt: told.updatedAt,
      state: { name: ITEM_STATUS_NAME.backlog, type: STATE_TYPE.backlog },
      labels: { nodes: [] },
      team: { key: team },
      ...told,
    };
    this.issues.push(issue);
    return issue;
  }

  #told(fields: IssueChange, members: readonly Member[]) {
    const { title, description, status, priority, assigneePrincipalId } = fields;
    // Someone who is not among the members is still assigned, under the name "Somebody".
    const member = members.find(({ principalId }) => principalId === assigneePrincipalId);
    const name = member?.name ?? "Somebody";
    const id = name === VIEWER.name ? VIEWER.id : `person-${assigneePrincipalId}`;
    // Fields left undefined are left out, so `Object.assign` in `change` keeps their old values. A
    // null assignee is different: it takes the assignee away. "urgent" gives priority 1, and
    // "none" gives 0, since it is a non-empty string and passes the check.
    return {
      updatedAt: new Date(this.#options.now()).toISOString(),
      ...(title !== undefined && { title }),
      ...(description !== undefined && { description }),
      ...(status && { state: { name: ITEM_STATUS_NAME[status], type: STATE_TYPE[status] } }),
      ...(priority && {
        priority: PRIORITIES.indexOf(priority),
        priorityLabel: PRIORITY_LABEL[priority],
      }),
      ...(assigneePrincipalId !== undefined && {
        assignee: assigneePrincipalId ? { id, displayName: name } : null,
      }),
    };
  }
}
