/*
 * Answers Linear-style questions from a short list of issues held in memory. A request passes the
 * path check, then the key check, and is then taken either as a question about the viewer or as
 * one about issues. Issues are filtered by the time of their last update and handed out in pages.
 */
import type { LinearIssue } from "@quillmere/daemon/linear/linear-api.ts";
import { z } from "zod";

/** The only key that it takes. */
export const SCRIPTED_LINEAR_KEY = "lin_api_scripted";

/**
 * Small enough that the five issues need three pages, so a reader has to follow the cursor.
 */
const PAGE = 2;

const Question = z.object({
  query: z.string(),
  variables: z
    .object({
      after: z.string().nullish(),
      filter: z.object({ updatedAt: z.object({ gte: z.string() }).optional() }).optional(),
    })
    .default({}),
});

/** A tracker with a few issues. Tests add their own and change them. */
export class ScriptedLinear {
  readonly issues: LinearIssue[];

  constructor(now: number) {
    const titles = [
      "Totals are off by a cent",
      "Retry webhook deliveries",
      "Say which pier a boat lies at",
      "The console forgets its filters",
      "Send the monthly report as a PDF",
    ];
    // One hour apart and oldest first: HAR-1 was updated five hours before `now`, HAR-5 one hour
    // before.
    this.issues = titles.map((title, at) =>
      issue(at + 1, title, new Date(now - (titles.length - at) * 3_600_000).toISOString()),
    );
  }

  /** Undefined for what is no question to it. */
  async answer(request: Request): Promise<Response | undefined> {
    if (new URL(request.url).pathname !== "/linear") return undefined;
    if (request.headers.get("authorization") !== SCRIPTED_LINEAR_KEY) {
      return Response.json(
        { errors: [{ message: "No.", extensions: { code: "AUTHENTICATION_ERROR" } }] },
        { status: 401 },
      );
    }
    const { query, variables } = Question.parse(await request.json());
    if (!query.includes("issues(")) {
      const viewer = { id: "person-1", name: "Ana Lindqvist" };
      return Response.json({ data: { viewer, organization: { id: "org-1", name: "Harbor" } } });
    }
    // Every timestamp sorts after the empty string, so a question without a start time gets all
    // issues.
    const since = variables.filter?.updatedAt?.gte ?? "";
    const changed = this.issues.filter(({ updatedAt }) => updatedAt >= since);
    // The cursor is simply the position of the next issue, sent as a string.
    const from = Number(variables.after ?? 0);
    const to = from + PAGE;
    const pageInfo = { hasNextPage: to < changed.length, endCursor: String(to) };
    return Response.json({ data: { issues: { nodes: changed.slice(from, to), pageInfo } } });
  }
}

/**
 * The priority runs through 1 to 4 and then 0 for the fifth issue; creation and update share one
 * time.
 */
function issue(number: number, title: string, updatedAt: string): LinearIssue {
  return {
    id: `issue-${number}`,
    identifier: `HAR-${number}`,
    title,
    url: `https://linear.app/harbor/issue/HAR-${number}`,
    priority: number % 5,
    priorityLabel: "Medium",
    createdAt: updatedAt,
    updatedAt,
    state: { name: "In Progress", type: "started" },
    labels: { nodes: [] },
    team: { key: "HAR" },
  };
}
