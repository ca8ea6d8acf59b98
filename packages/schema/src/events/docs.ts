import { z } from "zod";
import { DocIssueRef } from "../issue-refs.ts";
import {
  changesMoreThan,
  count,
  filled,
  inSession,
  inWorkspace,
  positive,
  trimmed,
} from "./fields.ts";

export const DocTitle = trimmed(1, 200);
export type DocTitle = z.infer<typeof DocTitle>;

/** Markdown, short enough for one revision to be one event. */
export const DocBody = z.string().max(200_000);
export type DocBody = z.infer<typeof DocBody>;

const inDoc = { docId: z.guid(), ...inWorkspace };
const version = positive;

/** Version 1. Without a project or team the doc lies in the workspace. */
export const DocCreated = z.object({
  ...inDoc,
  title: DocTitle,
  body: DocBody.default(""),
  projectId: z.guid().optional(),
  teamId: z.guid().optional(),
  /** Docs nest one level deep. */
  parentDocId: z.guid().optional(),
});
export type DocCreated = z.infer<typeof DocCreated>;

/** Null takes the doc out of its project, team or parent. */
export const DocUpdated = z
  .object({
    ...inDoc,
    title: DocTitle.optional(),
    projectId: z.guid().nullable().optional(),
    teamId: z.guid().nullable().optional(),
    parentDocId: z.guid().nullable().optional(),
  })
  .refine(changesMoreThan(inDoc), { error: "a doc update must change at least one field" });
export type DocUpdated = z.infer<typeof DocUpdated>;

export const DocVersionSaved = z.object({
  ...inDoc,
  version: version.min(2),
  revision: count,
  body: DocBody,
  contributors: z.array(z.guid()).max(100),
  /** The earlier version that this one puts back. */
  restoredFrom: version.optional(),
});
export type DocVersionSaved = z.infer<typeof DocVersionSaved>;

export const DocArchived = z.object({ ...inDoc, archived: z.boolean().default(true) });
export type DocArchived = z.infer<typeof DocArchived>;

export const DocDeleted = z.object({ ...inDoc, title: filled });
export type DocDeleted = z.infer<typeof DocDeleted>;

export const DocVersionNamed = z.object({ ...inDoc, version, name: trimmed(1, 100).nullable() });
export type DocVersionNamed = z.infer<typeof DocVersionNamed>;

/** False takes the link away; absent, it is made. */
const linked = z.boolean().optional();

export const DocIssueLinked = z.object({ ...inDoc, ref: DocIssueRef, linked });
export type DocIssueLinked = z.infer<typeof DocIssueLinked>;

export const DocSessionLinked = z.object({ ...inDoc, sessionId: z.guid(), linked });
export type DocSessionLinked = z.infer<typeof DocSessionLinked>;

/** "always": the agent has the doc's text. "on_demand": it is told of the doc and may read it. */
export const SessionDocMode = z.enum(["always", "on_demand"]);
export type SessionDocMode = z.infer<typeof SessionDocMode>;

export const SessionDocAttached = z.object({
  ...inSession,
  docId: z.guid(),
  mode: SessionDocMode,
});
export type SessionDocAttached = z.infer<typeof SessionDocAttached>;

export const SessionDocDetached = z.object({ ...inSession, docId: z.guid() });
export type SessionDocDetached = z.infer<typeof SessionDocDetached>;
