import type { KnowledgeCorrected } from "@quillmere/schema/events/knowledge.ts";
import type { Sql } from "../store/sql.ts";
import type { ReadModel } from "./read-model.ts";

/** What people changed in docs that a model wrote. */
export const knowledgeCorrections: ReadModel = {
  version: 1,
  tables: `
    CREATE TABLE knowledge_corrections (
      event_id TEXT PRIMARY KEY,
      doc_id TEXT NOT NULL,
      told TEXT NOT NULL
    ) STRICT;
    CREATE INDEX knowledge_corrections_by_doc ON knowledge_corrections (doc_id);
    CREATE TABLE replaced_corrections (event_id TEXT PRIMARY KEY) STRICT;
  `,
  fold(sql, events) {
    for (const { type, payload, id } of events) {
      if (type !== "quillmere.knowledge.corrected") continue;
      const { docId, replaces } = payload;
      sql.run`INSERT INTO knowledge_corrections VALUES (${id}, ${docId}, ${JSON.stringify(payload)})`;
      if (!replaces) continue;
      sql.run`INSERT INTO replaced_corrections VALUES (${replaces}) ON CONFLICT DO NOTHING`;
    }
  },
};

export type Correction = KnowledgeCorrected & { id: string };

/** The corrections of a doc that no later one replaced, the oldest first. */
export function correctionsOf(sql: Sql, docId: string): Correction[] {
  return sql.all<{ id: string; told: string }>`
    SELECT event_id AS id, told FROM knowledge_corrections
    WHERE doc_id = ${docId} AND event_id NOT IN (SELECT event_id FROM replaced_corrections)
    ORDER BY event_id`.map(({ id, told }) => ({ ...JSON.parse(told), id }));
}

/** All corrections of a doc, the replaced ones too. */
export function everyCorrectionOf(sql: Sql, docId: string): KnowledgeCorrected[] {
  return sql.all<{ told: string }>`
    SELECT told FROM knowledge_corrections WHERE doc_id = ${docId}`.map(({ told }) =>
    JSON.parse(told),
  );
}

export function correctionWithId(sql: Sql, id: string): Correction | undefined {
  const row = sql.get<{ told: string }>`
    SELECT told FROM knowledge_corrections WHERE event_id = ${id}`;
  return row && { ...JSON.parse(row.told), id };
}
