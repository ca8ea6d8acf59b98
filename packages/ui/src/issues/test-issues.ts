import type { IssueRow, IssuesPayload } from "@quillmere/schema/procedures/issues.ts";

export const ADA = "8a1f0c9e-1b1f-4a2b-9f7a-000000000001";

/** An issue that was made here and that nobody has begun. Its ref is its entity id too. */
export function issue(ref: string, changes: Partial<IssueRow> = {}): IssueRow {
  return {
    kind: "item",
    entityId: ref,
    ref,
    title: `Title of ${ref}`,
    status: "Todo",
    statusGroup: "open",
    statusCategory: "todo",
    priority: "none",
    priorityLabel: null,
    labels: [],
    assignee: null,
    url: null,
    provider: null,
    updatedAt: "2026-11-04T09:30:00.000Z",
    writable: true,
    sessionCount: 0,
    projectEntityId: null,
    teamEntityId: null,
    ...changes,
  };
}

export const payloadOf = (
  issues: IssueRow[],
  changes: Partial<IssuesPayload> = {},
): IssuesPayload => ({
  issues,
  identity: { principalId: ADA, unmerged: [] },
  unresolved: { count: 0, sample: [] },
  truncated: false,
  ...changes,
});
