import type { KnowledgeFailureReason, KnowledgeRan } from "@quillmere/schema/events/knowledge.ts";
import type { Sql } from "../store/sql.ts";
import type { ReadModel } from "./read-model.ts";

/** Newer ones tell all there is to plan and to say. */
const MOST_TOLD = 100;

/** What became of each pass that writes docs from sessions. */
export const knowledgeRuns: ReadModel = {
  version: 1,
  tables: `
    CREATE TABLE knowledge_runs (event_id TEXT PRIMARY KEY, at TEXT NOT NULL, told TEXT NOT NULL) STRICT;
    CREATE INDEX knowledge_runs_by_age ON knowledge_runs (at);
  `,
  fold(sql, events) {
    for (const { type, payload, id, occurredAt } of events) {
      let told: RunFacts;
      if (type === "quillmere.knowledge.started") {
        told = { kind: "started" };
      } else if (type === "quillmere.knowledge.ran") {
        told = { kind: "ran", sourcesAt: payload.sourcesAt, docs: payload.docs };
      } else if (type === "quillmere.knowledge.failed") {
        told = { kind: "failed", reason: payload.reason ?? null };
      } else continue;
      sql.run`INSERT INTO knowledge_runs VALUES (${id}, ${occurredAt}, ${JSON.stringify(told)})`;
    }
  },
};

type RunFacts =
  | { kind: "started" }
  | { kind: "ran"; sourcesAt: string | null; docs: KnowledgeRan["docs"] }
  | { kind: "failed"; reason: KnowledgeFailureReason | null };

export type KnowledgeRunEvent = RunFacts & { at: string };

/** The newest first. */
export function knowledgeRunEvents(sql: Sql): KnowledgeRunEvent[] {
  return sql.all<{ at: string; told: string }>`
    SELECT at, told FROM knowledge_runs ORDER BY at DESC, event_id DESC LIMIT ${MOST_TOLD}`.map(
    ({ at, told }) => ({ at, ...JSON.parse(told) }),
  );
}
