import { z } from "zod";
import { IssuePrefix } from "../issue-refs.ts";
import { PrincipalRef, SourceKey } from "./envelope.ts";
import { filled, inWorkspace, trimmed } from "./fields.ts";

/** The name that a workspace starts with; nobody picked it. */
export const WorkspaceNamePayload = z.object({ ...inWorkspace, name: filled });
export type WorkspaceNamePayload = z.infer<typeof WorkspaceNamePayload>;

/** The name that a person picked. */
export const WorkspaceRenamedPayload = z.object({ ...inWorkspace, name: trimmed(1, 80) });
export type WorkspaceRenamedPayload = z.infer<typeof WorkspaceRenamedPayload>;

export const WorkspaceIssuePrefixPayload = z.object({ ...inWorkspace, prefix: IssuePrefix });
export type WorkspaceIssuePrefixPayload = z.infer<typeof WorkspaceIssuePrefixPayload>;

/** Null takes the image away. */
export const WorkspaceImagePayload = z.object({
  ...inWorkspace,
  imageUrl: z.url().max(2048).nullable(),
});
export type WorkspaceImagePayload = z.infer<typeof WorkspaceImagePayload>;

export const SetupStepKey = z.enum(["name", "invite", "joined", "repository", "code", "tracker"]);
export type SetupStepKey = z.infer<typeof SetupStepKey>;

/** The workspace does not use this step. It marks nothing done. */
export const SetupStepSkippedPayload = z.object({ ...inWorkspace, step: SetupStepKey });
export type SetupStepSkippedPayload = z.infer<typeof SetupStepSkippedPayload>;

export const SetupDonePayload = z.object(inWorkspace);
export type SetupDonePayload = z.infer<typeof SetupDonePayload>;

export const TaskPayload = z.object({
  taskId: z.guid(),
  ...inWorkspace,
  sessionId: z.guid().optional(),
  title: filled,
  assignee: PrincipalRef.optional(),
});
export type TaskPayload = z.infer<typeof TaskPayload>;

/** An access relation between two objects, written or deleted. */
export const RelationTuplePayload = z.object({
  object: SourceKey,
  relation: filled,
  subject: SourceKey,
  operation: z.enum(["write", "delete"]),
});
export type RelationTuplePayload = z.infer<typeof RelationTuplePayload>;
