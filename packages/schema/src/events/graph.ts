import { z } from "zod";
import { EdgeId, EntityId, IsoDateTime, Source, TenantId } from "./envelope.ts";
import { filled } from "./fields.ts";

/** "Item" is an issue of our own, "Ticket" one synced from an outside tracker. */
export const EntityType = z.enum([
  "Person",
  "Team",
  "Agent",
  "Project",
  "Ticket",
  "PullRequest",
  "Review",
  "Commit",
  "Task",
  "Item",
  "Document",
  "Thread",
  "Channel",
  "Meeting",
  "Decision",
  "Process",
  "Commitment",
  "OwnershipClaim",
  "Workspace",
  "Integration",
  "Repository",
  "Session",
  "Artifact",
  "Approval",
  "AgentRun",
]);
export type EntityType = z.infer<typeof EntityType>;

export const EdgeType = z.enum([
  "authored",
  "owns",
  "references",
  "mentions",
  "blocks",
  "participated_in",
  "derived_from",
  "forked_from",
  "spawned_by",
  "supersedes",
  "member_of",
  "assigned_to",
  "resolved_by",
  "discussed_in",
  "worked_in",
  "in",
  "includes",
]);
export type EdgeType = z.infer<typeof EdgeType>;

/** A node of the team graph, folded from the log. Without `validTo` it holds now. */
export const GraphEntity = z.object({
  id: EntityId,
  tenantId: TenantId,
  type: EntityType,
  source: Source,
  sourceId: filled.optional(),
  attributes: z.record(z.string(), z.unknown()),
  validFrom: IsoDateTime,
  validTo: IsoDateTime.optional(),
});
export type GraphEntity = z.infer<typeof GraphEntity>;

/** A relation of the team graph: `from` is its subject, `to` its object. */
export const GraphEdge = z.object({
  id: EdgeId,
  tenantId: TenantId,
  type: EdgeType,
  from: EntityId,
  to: EntityId,
  weight: z.number().optional(),
  validFrom: IsoDateTime,
  validTo: IsoDateTime.optional(),
});
export type GraphEdge = z.infer<typeof GraphEdge>;
