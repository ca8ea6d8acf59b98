import { z } from "zod";
import { SHA256 } from "../ids.ts";
import { MemoryType } from "../memory-claims.ts";
import { IsoDateTime } from "./envelope.ts";
import { filled, inWorkspace, positive } from "./fields.ts";

export const MemorySourceTool = z
  .string()
  .regex(/^[a-z][a-z0-9-]{0,39}$/, "a source tool id is lowercase kebab");
export type MemorySourceTool = z.infer<typeof MemorySourceTool>;

/** "personal" memory is its person's alone; "repo" files are read like the repository's sessions. */
export const MemorySourceScope = z.enum(["personal", "repo"]);
export type MemorySourceScope = z.infer<typeof MemorySourceScope>;

export const MemorySourceMode = z.enum(["continuous", "once"]);
export type MemorySourceMode = z.infer<typeof MemorySourceMode>;

const recordId = z.string().min(1).max(1024);

/** Where an imported record came from. `id` stays over edits, so an edit is no second record. */
export const MemorySourceRecordRef = z.object({
  id: recordId,
  /** In the repository, or below "~/"; never an absolute home path. */
  path: z.string().min(1).max(1024).optional(),
  url: z.string().min(1).max(2048).optional(),
  /** "Conventions > Testing". */
  heading: z.string().min(1).max(512).optional(),
  lineStart: positive.optional(),
  lineEnd: positive.optional(),
  /** The tool's own word. */
  kind: z.string().min(1).max(64).optional(),
  namespace: z.string().min(1).max(256).optional(),
  createdAt: IsoDateTime.optional(),
  updatedAt: IsoDateTime.optional(),
});
export type MemorySourceRecordRef = z.infer<typeof MemorySourceRecordRef>;

const inSource = { memorySourceId: z.guid(), ...inWorkspace };

/** One person let us read one tool at one place. Nothing is ever written back there. */
export const MemorySourceConnected = z.object({
  ...inSource,
  tool: MemorySourceTool,
  scope: MemorySourceScope,
  mode: MemorySourceMode,
  label: z.string().min(1).max(256),
  /** A path below "~/" or a loopback URL: the key of the place on that person's machine. */
  location: z.string().min(1).max(1024),
  /** The cleaned remote of a "repo" source. */
  repository: z.string().min(1).max(512).optional(),
  toolVersion: z.string().min(1).max(64).optional(),
});
export type MemorySourceConnected = z.infer<typeof MemorySourceConnected>;

export const MemorySourceDisconnected = z.object(inSource);
export type MemorySourceDisconnected = z.infer<typeof MemorySourceDisconnected>;

export const MemoryImported = z.object({
  ...inSource,
  tool: MemorySourceTool,
  statement: filled,
  /** A hint where the text made it clear, else it is a Fact. */
  type: MemoryType.optional(),
  record: MemorySourceRecordRef,
  /** Of the normalised statement: finds the same memory in other sources. */
  contentHash: z.string().regex(SHA256),
  /** The earlier import of the same record. */
  supersedes: filled.optional(),
});
export type MemoryImported = z.infer<typeof MemoryImported>;

export const MemoryImportRetiredReason = z.enum(["deleted", "edited", "disconnected"]);
export type MemoryImportRetiredReason = z.infer<typeof MemoryImportRetiredReason>;

export const MemoryImportRetired = z.object({
  ...inSource,
  importEventId: filled,
  recordId,
  reason: MemoryImportRetiredReason,
});
export type MemoryImportRetired = z.infer<typeof MemoryImportRetired>;
