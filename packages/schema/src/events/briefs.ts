import { z } from "zod";
import { PrincipalRef, SourceKey } from "./envelope.ts";
import { count, filled, inWorkspace } from "./fields.ts";

export const BriefLineKind = z.enum([
  "constraint",
  "ruled_out",
  "concluded",
  "open",
  "new",
  "related",
  "person",
  "standard",
]);
export type BriefLineKind = z.infer<typeof BriefLineKind>;

/** The issue that a brief is for, by its natural key. */
export const BriefIssue = SourceKey;
export type BriefIssue = z.infer<typeof BriefIssue>;

export const BriefLineAnchor = z.object({
  kind: BriefLineKind,
  /** Made of the kind, the citations and the text. */
  key: z.string().min(1).max(64),
  citations: z.array(filled).min(1, "a brief line cites at least one event"),
});
export type BriefLineAnchor = z.infer<typeof BriefLineAnchor>;

/** With `itemId`, who may read the item may read this. */
const ofIssue = { ...inWorkspace, issue: BriefIssue, itemId: z.guid().optional() };

export const BriefLineStruck = z
  .object({
    ...ofIssue,
    action: z.enum(["struck", "restored"]),
    line: BriefLineAnchor,
    /** The strike that a restore takes back. */
    replaces: filled.optional(),
  })
  .refine((it) => it.action !== "restored" || it.replaces !== undefined, {
    error: "restoring a line names the strike it undoes",
  });
export type BriefLineStruck = z.infer<typeof BriefLineStruck>;

export const BriefTarget = z.enum(["cloud", "claude-code", "codex", "cursor", "person"]);
export type BriefTarget = z.infer<typeof BriefTarget>;

export const BriefHanded = z.object({
  ...ofIssue,
  target: BriefTarget,
  /** The teammate it went to. */
  assignee: PrincipalRef.optional(),
  /** Lines that went out, and lines that anyone ever struck from it. */
  kept: count,
  struck: count,
  /** The sender added a note; the sender wrote the text anew. */
  noted: z.boolean(),
  rewritten: z.boolean(),
});
export type BriefHanded = z.infer<typeof BriefHanded>;
