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
