import { docRefs } from "@quillmere/changes/doc-refs.ts";
import { stripMarkdown } from "@quillmere/schema/plain-text.ts";
import type { DocRecord } from "@quillmere/schema/procedures/docs.ts";
import type { ReadContext } from "../context.ts";
import type { StoredEvent } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import { type Latest, type LatestFacts, laterTime, latest, withFacts } from "./latest.ts";
import type { ReadModel } from "./read-model.ts";

const EXCERPT_LENGTH = 300;
const CONTRIBUTORS = 5;

/** The workspace's docs with their saved texts. */
export const docs: ReadModel = {
  version: 1,
  tables: `
    CREATE TABLE docs (
      doc_id TEXT PRIMARY KEY,
      deleted INTEGER NOT NULL,
      version INTEGER NOT NULL,
      body TEXT NOT NULL,
      state TEXT NOT NULL
    ) STRICT;
  `,
  fold(sql, events) {
    for (const event of events) {
      const docId = docOf(event);
      if (!docId) continue;
      const row = sql.get<DocRow>`SELECT * FROM docs WHERE doc_id = ${docId}`;
      const known: DocState = row
        ? JSON.parse(row.state)
        : { facts: {}, contributors: {}, issues: {}, sessions: {} };
      const saved = savedText(event);
      const isNewer = saved && saved.version > (row?.version ?? 0);
      const { version, body } = isNewer ? saved : { version: 0, body: "", ...row };
      const isDeleted = event.type === "quillmere.doc.deleted" || row?.deleted;
      sql.run`
        INSERT OR REPLACE INTO docs VALUES (${docId}, ${isDeleted ? 1 : 0}, ${version}, ${body},
          ${JSON.stringify(withDocEvent(known, event))})`;
    }
  },
};

interface DocRow {
  doc_id: string;
  deleted: number;
  version: number;
  body: string;
  state: string;
}

interface DocFacts {
  title: string;
  projectId: string | null;
  teamId: string | null;
  parentDocId: string | null;
  archived: boolean;
  writtenAt: string;
}

interface DocState {
  facts: LatestFacts<DocFacts>;
  createdBy?: string;
  /** When title or text changed last. */
  updatedAt?: string;
  /** By person: when they last had a hand in a saved version. */
  contributors: Record<string, string>;
  /** What is linked, and what is not any more. */
  issues: Record<string, Latest<boolean>>;
  sessions: Record<string, Latest<boolean>>;
}

/** Docs that are not archived, the newest change first. */
export function listDocs(
  { sql }: ReadContext,
  { query = "", mentions }: { query?: string; mentions?: string },
): DocRecord[] {
  const wanted = query.trim().toLowerCase();
  const titled = ({ title }: DocRecord) => title.toLowerCase().includes(wanted);
  const rows = sql.all<DocRow>`SELECT * FROM docs WHERE deleted = 0`;
  return rows
    .map((row) => ({ doc: docRecord(row), body: row.body }))
    .filter(({ doc, body }) => titled(doc) || body.toLowerCase().includes(wanted))
    .filter(({ doc, body }) => !mentions || names(doc, body, mentions))
    .map(({ doc }) => doc)
    .filter(({ title, archived }) => title !== "" && !archived)
    .sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : -1))
    .sort((a, b) => (wanted ? Number(titled(b)) - Number(titled(a)) : 0));
}

/** A doc's text as it was saved last. */
export function savedDoc(sql: Sql, docId: string): string {
  return sql.get<DocRow>`SELECT * FROM docs WHERE doc_id = ${docId}`?.body ?? "";
}

function names({ linkedIssues }: DocRecord, body: string, ref: string): boolean {
  return linkedIssues.includes(ref) || (body.includes(ref) && docRefs(body).issues.includes(ref));
}

function docRecord({ doc_id: entityId, body, state }: DocRow): DocRecord {
  const { facts, createdBy, updatedAt = "", ...told }: DocState = JSON.parse(state);
  const linked = (links: DocState["issues"]) =>
    Object.keys(links).filter((one) => links[one]?.value);
  return {
    entityId,
    title: facts.title?.value ?? "",
    projectEntityId: facts.projectId?.value ?? null,
    teamEntityId: facts.teamId?.value ?? null,
    parentEntityId: facts.parentDocId?.value ?? null,
    archived: facts.archived?.value ?? false,
    generated: facts.writtenAt ? { writtenAt: facts.writtenAt.value } : null,
    createdBy: createdBy ?? null,
    lastContributors: Object.entries(told.contributors)
      .sort(([, a], [, b]) => (a < b ? 1 : -1))
      .slice(0, CONTRIBUTORS)
      .map(([id]) => id),
    linkedIssues: linked(told.issues),
    linkedSessions: linked(told.sessions),
    wordCount: body.match(/\S*[\p{L}\p{N}]\S*/gu)?.length ?? 0,
    updatedAt,
    excerpt: stripMarkdown(body.slice(0, EXCERPT_LENGTH * 4)).slice(0, EXCERPT_LENGTH),
  };
}

function docOf(event: StoredEvent): string | undefined {
  switch (event.type) {
    case "quillmere.doc.created":
    case "quillmere.doc.updated":
    case "quillmere.doc.version_saved":
    case "quillmere.doc.archived":
    case "quillmere.doc.deleted":
    case "quillmere.doc.issue_linked":
    case "quillmere.doc.session_linked":
    case "quillmere.knowledge.doc_written":
      return event.payload.docId;
    default:
      return undefined;
  }
}

function savedText({ type, payload }: StoredEvent): { version: number; body: string } | undefined {
  if (type === "quillmere.doc.created") return { version: 1, body: payload.body };
  if (type === "quillmere.doc.version_saved") return payload;
  return undefined;
}

function withDocEvent(state: DocState, event: StoredEvent): DocState {
  const { occurredAt, actor } = event;
  const changed = { ...state, updatedAt: laterTime(state.updatedAt, occurredAt) };
  const told = (facts: Partial<DocFacts>) => withFacts(state.facts, event, facts);
  const by = (ids: readonly string[]) => {
    const times = ids.map((id) => [id, laterTime(state.contributors[id], occurredAt)]);
    return { ...state.contributors, ...Object.fromEntries(times) };
  };
  switch (event.type) {
    case "quillmere.doc.created": {
      const { title, projectId = null, teamId = null, parentDocId = null } = event.payload;
      const facts = told({ title, projectId, teamId, parentDocId });
      return { ...changed, facts, createdBy: actor.id, contributors: by([actor.id]) };
    }
    case "quillmere.doc.updated": {
      const { title, projectId, teamId, parentDocId } = event.payload;
      const facts = told({ title, projectId, teamId, parentDocId });
      return { ...(title === undefined ? state : changed), facts };
    }
    case "quillmere.doc.version_saved":
      return { ...changed, contributors: by(event.payload.contributors) };
    case "quillmere.doc.archived":
      return { ...state, facts: told({ archived: event.payload.archived }) };
    case "quillmere.knowledge.doc_written":
      return { ...state, facts: told({ writtenAt: occurredAt }) };
    case "quillmere.doc.issue_linked": {
      const { ref, linked = true } = event.payload;
      return {
        ...state,
        issues: { ...state.issues, [ref]: latest(state.issues[ref], event, linked) },
      };
    }
    case "quillmere.doc.session_linked": {
      const { linked = true } = event.payload;
      const id = event.payload.sessionId.toLowerCase();
      const sessions = { ...state.sessions, [id]: latest(state.sessions[id], event, linked) };
      return { ...state, sessions };
    }
    default:
      return state;
  }
}
