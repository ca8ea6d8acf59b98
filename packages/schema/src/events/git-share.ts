import { z } from "zod";
import { GitHubFullName } from "../github.ts";
import { FULL_GIT_OBJECT_ID } from "../ids.ts";
import { IsoDateTime } from "./envelope.ts";
import { inWorkspace, positive } from "./fields.ts";

export const GitObjectId = z.string().regex(FULL_GIT_OBJECT_ID, "a git object id");
export type GitObjectId = z.infer<typeof GitObjectId>;

/** A ref that teammates publish to, named after its owner. */
export const QuillmereRef = z
  .string()
  .regex(/^refs\/quillmere\/(?:sessions|memory)\/[0-9a-f-]{36}$/, "an Quillmere ref");
export type QuillmereRef = z.infer<typeof QuillmereRef>;

/** The id stays when the repository is renamed. */
export const GitShareRepository = z.object({ id: positive, fullName: GitHubFullName });
export type GitShareRepository = z.infer<typeof GitShareRepository>;

/** What the server read from a published ref. As visible as the repository's memory source. */
export const GitShareImported = z.object({
  memorySourceId: z.guid(),
  ...inWorkspace,
  repository: GitShareRepository,
  ref: QuillmereRef,
  kind: z.enum(["sessions", "memory"]),
  /** As the ref names them, and who that is in this workspace. */
  owner: z.guid(),
  principalId: z.guid(),
  commit: GitObjectId,
  /** For display: anyone can write a name into a commit. */
  author: z.object({ name: z.string().max(200), email: z.string().max(320) }),
  /** From session id to its events file. */
  sessions: z.record(z.string().min(1).max(128), GitObjectId).default({}),
  memories: z.array(GitObjectId).max(20_000).default([]),
  refused: z
    .array(z.object({ id: z.string().max(128).nullable(), reason: z.string().max(500) }))
    .max(200)
    .default([]),
  importedAt: IsoDateTime,
});
export type GitShareImported = z.infer<typeof GitShareImported>;

/** A laptop says that there is something new to read. The server reads the ref itself. */
export const GitShareHint = z.object({
  ...inWorkspace,
  repository: GitShareRepository,
  principalId: z.guid(),
  via: z.enum(["pushed", "checkout"]),
  commit: GitObjectId,
  ref: QuillmereRef.optional(),
  owner: z.guid().optional(),
});
export type GitShareHint = z.infer<typeof GitShareHint>;

export const GitShareSwitched = z.object({ ...inWorkspace, on: z.boolean() });
export type GitShareSwitched = z.infer<typeof GitShareSwitched>;
