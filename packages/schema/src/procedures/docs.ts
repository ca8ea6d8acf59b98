import { z } from "zod";
import { DocTitle } from "../events/docs.ts";
import type { KnowledgeLine, KnowledgeSubjectKind } from "../events/knowledge.ts";
import { DocIssueRef } from "../issue-refs.ts";
import type { ShownStatusCategory } from "../issues.ts";
import type { KnowledgeStatusView } from "../knowledge-status.ts";
import { harmlessTwice, mutation, NoInput, neverBatched, query, typedText } from "./procedure.ts";

/** A doc as lists, links and the editor know it. */
export interface DocRecord {
  entityId: string;
  title: string;
  projectEntityId: string | null;
  /** Null: it lies in the workspace's own space. */
  teamEntityId: string | null;
  parentEntityId: string | null;
  archived: boolean;
  /** Set when it was written from sessions. */
  generated: { writtenAt: string } | null;
  createdBy: string | null;
  /** Principal ids, the newest first. */
  lastContributors: string[];
  /** Refs and ids that somebody linked, whether or not the text names them. */
  linkedIssues: string[];
  linkedSessions: string[];
  /** Of the saved text. */
  wordCount: number;
  updatedAt: string;
  /** The first words, without markup. */
  excerpt?: string;
}

/** All that an editor starts from. */
export interface DocDetail {
  doc: DocRecord;
  /** The live markdown with every edit that landed. */
  body: string;
  /** Rises by one with each edit that lands. */
  revision: number;
  /** The newest saved one. */
  version: number;
  /** The live text differs from that version. */
  unsaved: boolean;
}

/** One saved version. The first is the doc's creation. */
export interface DocVersionEntry {
  version: number;
  savedAt: string;
  savedBy: string | null;
  /** Principal ids, at most 100. */
  contributors: string[];
  name: string | null;
  /** The earlier version that this one puts back. */
  restoredFrom: number | null;
}

/** An issue that a doc names. */
export interface RefIssue {
  ref: string;
  entityId: string;
  title: string;
  /** In words. */
  status: string;
  statusCategory: ShownStatusCategory;
  assignee: string | null;
  /** The tracker that it is synced from. */
  provider: string | null;
}

/** A session that a doc names. */
export interface RefSession {
  sessionId: string;
  entityId: string;
  title: string;
  agent: string;
  endedAt: string | null;
  lastEventAt: string | null;
}

/** Where a line of a written doc comes from, as far as the reader may see it. */
export interface ProvenanceLine {
  kind: KnowledgeLine["kind"];
  text: string;
  /** "person": somebody corrected it. */
  origin: "person" | "written";
  sources: {
    eventId: string;
    learnedAt: string;
    sessionId?: string;
    sessionEntityId?: string;
    sessionTitle?: string | null;
  }[];
  correctedBy: string[];
  /** Sources that the reader cannot open. */
  hiddenSources: number;
}

export interface GeneratedProvenance {
  kind: KnowledgeSubjectKind;
  sessions: number;
  remembered: number;
  writtenAt: string;
  editedSince: boolean;
  lines: ProvenanceLine[];
}

/** Who has a doc open, and what they last selected: offsets in the server's text at `revision`. */
export interface DocPresencePerson {
  principalId: string;
  label: string;
  selection?: { anchor: number; head: number; revision: number };
}

/** One edit, in the server's order. `revision` counts it. */
export interface DocOpFrame {
  revision: number;
  op: TextOp;
  principalId: string;
  clientOpId: string;
}

/** What is told to everybody who has a doc open, by the name of its event. */
export interface DocStreamFrames {
  op: DocOpFrame;
  saved: { version: number; revision: number };
  presence: { people: DocPresencePerson[] };
  reload: Record<string, never>;
}

/** An edit of the whole text; `doc-text/text-operations.ts` says what it means. */
const TextOp = z
  .array(z.union([z.int().min(0), z.string(), z.object({ d: z.int().min(0) })]))
  .readonly();
type TextOp = z.infer<typeof TextOp>;

const OfDoc = z.object({ entityId: z.guid() });
const place = z.guid().nullable().optional();
const count = z.int().min(0);
const version = z.int().min(1);
const title = typedText(200, "The title").pipe(DocTitle);

export const docProcedures = {
  /** Without `archived` it is archived. */
  "docs.archive": mutation(
    OfDoc.extend({ archived: z.boolean().default(true) }),
  ).answers<DocRecord>(),
  "docs.create": mutation(
    z.object({ title, teamEntityId: z.guid().nullish(), projectEntityId: z.guid().nullish() }),
  ).answers<DocRecord>(),
  "docs.detail": query(OfDoc).answers<DocDetail>(),
  /** `revision` is the one that the edit was made against. One `clientOpId` lands once. */
  "docs.edit": harmlessTwice(
    mutation(
      OfDoc.extend({ revision: count, op: TextOp, clientOpId: z.string().min(1).max(100) }),
    ).answers<{ revision: number }>(),
  ),
  /** Null while nothing writes docs from sessions here. */
  "docs.knowledgeStatus": neverBatched(query(NoInput).answers<KnowledgeStatusView | null>()),
  "docs.linkIssue": mutation(
    OfDoc.extend({ ref: DocIssueRef, linked: z.boolean() }),
  ).answers<DocRecord>(),
  "docs.linkSession": mutation(
    OfDoc.extend({ sessionId: z.guid(), linked: z.boolean() }),
  ).answers<DocRecord>(),
  /** The newest change first; with `query` docs that have it in their title come before the others. */
  "docs.list": query(
    z
      .object({
        query: z.string().max(200).optional(),
        /** An issue's ref: docs that name it or link to it. */
        mentions: z.string().max(40).optional(),
      })
      .default({}),
  ).answers<DocRecord[]>(),
  /** Null takes the name away. */
  "docs.nameVersion": mutation(
    OfDoc.extend({ version, name: typedText(100, "The name").nullable() }),
  ).answers<null>(),
  /** Only of a doc that was written from sessions. */
  "docs.provenance": query(OfDoc).answers<{ generated: GeneratedProvenance }>(),
  /** What the reader may not see is left out. */
  "docs.references": query(
    z.object({
      issues: z.array(z.string().max(40)).max(500).default([]),
      sessions: z.array(z.guid()).max(500).default([]),
    }),
  ).answers<{ issues: RefIssue[]; sessions: RefSession[] }>(),
  "docs.remove": mutation(OfDoc).answers<null>(),
  "docs.restore": mutation(OfDoc.extend({ version })).answers<null>(),
  /** Null: the newest version holds this text already. */
  "docs.save": mutation(OfDoc).answers<{ version: number | null }>(),
  "docs.select": harmlessTwice(
    mutation(OfDoc.extend({ anchor: count, head: count, revision: count })).answers<null>(),
  ),
  "docs.update": mutation(
    OfDoc.extend({
      title: title.optional(),
      projectEntityId: place,
      teamEntityId: place,
      parentEntityId: place,
    }).refine(
      ({ entityId, ...changes }) => Object.values(changes).some((value) => value !== undefined),
      "Say what to change about the doc.",
    ),
  ).answers<DocRecord>(),
  "docs.version": query(OfDoc.extend({ version })).answers<{ body: string }>(),
  /** The newest first. */
  "docs.versions": query(OfDoc).answers<DocVersionEntry[]>(),
};
