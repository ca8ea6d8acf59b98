import { z } from "zod";
import { StrategyRef } from "../memory-claims.ts";
import { IsoDateTime } from "./envelope.ts";
import { count, filled, inWorkspace, positive, trimmed } from "./fields.ts";

/** A line is a sentence or a short paragraph, not a section. */
export const KNOWLEDGE_LINE_MAX = 1200;

/** The most source items that one version is written from. */
export const KNOWLEDGE_DOC_ITEMS_MAX = 2000;

const citations = z.array(filled).max(5);
const inDoc = { docId: z.guid(), ...inWorkspace };

/** `correction` names the person's correction that the line is. */
export const KnowledgeLine = z
  .object({
    kind: z.enum(["heading", "text"]),
    text: trimmed(1, KNOWLEDGE_LINE_MAX),
    citations,
    correction: filled.optional(),
  })
  .refine((it) => it.kind === "heading" || it.citations.length > 0 || it.correction !== undefined, {
    error: "a written line cites at least one event",
  });
export type KnowledgeLine = z.infer<typeof KnowledgeLine>;

export const KnowledgeSubjectKind = z.enum(["subject", "repository"]);
export type KnowledgeSubjectKind = z.infer<typeof KnowledgeSubjectKind>;

/** One generated version of a doc. */
export const KnowledgeDocWritten = z.object({
  ...inDoc,
  subject: z.object({
    /** How the next pass finds this doc again. */
    key: z.string().min(1).max(120),
    kind: KnowledgeSubjectKind,
    title: trimmed(1, 200),
    /** What a reader comes away with, in one sentence. */
    scope: z.string().max(500).optional(),
    repository: z.string().min(1).max(1000).optional(),
  }),
  version: positive,
  source: z.object({
    strategy: StrategyRef.optional(),
    /** Sessions and remembered statements written from its claims, and from what else there was. */
    claimUnits: count,
    fallbackUnits: count,
  }),
  generator: z.object({ name: filled, version: positive, model: filled }),
  /** Hashes of all that the doc was written from, and that the subjects were chosen from. */
  inputs: z.string().min(1).max(128),
  plan: z.string().min(1).max(128),
  items: z.array(z.string().min(1).max(200)).max(KNOWLEDGE_DOC_ITEMS_MAX),
  /** Source items beyond those; no line rests on them. */
  omitted: positive.optional(),
  /** Empty only when the sources of every line became restricted. */
  lines: z.array(KnowledgeLine).max(400),
});
export type KnowledgeDocWritten = z.infer<typeof KnowledgeDocWritten>;

/** A written line, as a correction finds it. */
export const KnowledgeAnchor = z.object({
  text: z.string().min(1).max(KNOWLEDGE_LINE_MAX),
  citations,
});
export type KnowledgeAnchor = z.infer<typeof KnowledgeAnchor>;

export const KnowledgeCorrectionAction = z.enum(["edited", "removed", "added"]);
export type KnowledgeCorrectionAction = z.infer<typeof KnowledgeCorrectionAction>;

/** What a person changed in a written doc; the next pass keeps it. */
export const KnowledgeCorrected = z
  .object({
    ...inDoc,
    action: KnowledgeCorrectionAction,
    anchor: KnowledgeAnchor.optional(),
    text: z
      .string()
      .min(1)
      .max(4 * KNOWLEDGE_LINE_MAX)
      .optional(),
    /** The written line before it, absent at the top. */
    after: KnowledgeAnchor.optional(),
    /** The heading above it. */
    section: z.string().min(1).max(KNOWLEDGE_LINE_MAX).optional(),
    authors: z.array(z.guid()).max(100),
    /** The written version that it differs from, and the version where it was read. */
    fromVersion: positive,
    atVersion: positive,
    /** An earlier correction of the same line. */
    replaces: filled.optional(),
  })
  .refine((it) => (it.action === "added") === (it.anchor === undefined), {
    error: "an edit or removal names the line it changes; an added line names none",
  })
  .refine((it) => (it.action === "removed") === (it.text === undefined), {
    error: "an edit or an added line carries its text; a removal carries none",
  });
export type KnowledgeCorrected = z.infer<typeof KnowledgeCorrected>;

export const KnowledgeRunTrigger = z.enum(["sources", "daily"]);
export type KnowledgeRunTrigger = z.infer<typeof KnowledgeRunTrigger>;

/** A category, never an error's text. */
export const KnowledgeFailureReason = z.enum(["model", "store", "invalid", "unknown"]);
export type KnowledgeFailureReason = z.infer<typeof KnowledgeFailureReason>;

const inPass = { ...inWorkspace, trigger: KnowledgeRunTrigger };

/** The newest source that a pass saw; null when there was none. */
const sourcesAt = IsoDateTime.nullable();

export const KnowledgeStarted = z.object({ ...inPass, sourcesAt });
export type KnowledgeStarted = z.infer<typeof KnowledgeStarted>;

/** Also written by a pass that wrote nothing: the next one is planned from it. Never any text. */
export const KnowledgeRan = z.object({
  ...inPass,
  sourcesAt,
  docs: z.object({
    created: count,
    updated: count,
    unchanged: count,
    refused: count,
    notWritten: count,
    pruned: count,
  }),
  model: filled,
  usage: z.object({ promptTokens: count, completionTokens: count, cachedTokens: count.optional() }),
  /** At most this much; null when the model has no listed price. */
  costUsd: z.number().min(0).nullable().optional(),
});
export type KnowledgeRan = z.infer<typeof KnowledgeRan>;

export const KnowledgeFailed = z.object({
  ...inPass,
  startedAt: IsoDateTime,
  reason: KnowledgeFailureReason.optional(),
});
export type KnowledgeFailed = z.infer<typeof KnowledgeFailed>;
