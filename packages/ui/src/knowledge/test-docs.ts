import type { DecisionLog } from "@quillmere/schema/procedures/decisions.ts";
import type { DocRecord } from "@quillmere/schema/procedures/docs.ts";

/** A doc for tests, written by hand and linked to nothing. */
export function testDoc(more: Partial<DocRecord> = {}): DocRecord {
  return {
    entityId: "d1",
    title: "Tides",
    projectEntityId: null,
    teamEntityId: null,
    parentEntityId: null,
    archived: false,
    generated: null,
    createdBy: null,
    lastContributors: [],
    wordCount: 2,
    linkedIssues: [],
    linkedSessions: [],
    updatedAt: "2026-11-13T11:00:00.000Z",
    ...more,
  };
}

/** The log of an issue, with one decision in it. */
export function testLog(more: Partial<DecisionLog> = {}): DecisionLog {
  return {
    issue: {
      entityId: "one",
      ref: "FER-1",
      title: "Totals drift",
      status: "Todo",
      statusCategory: "todo",
    },
    sessions: [],
    decisions: [{ citationEventId: "e1", memoryType: "Decision", statement: "Store cents." }],
    ...more,
  };
}
