import { z } from "zod";
import { ItemRef, WorkspaceItemRef } from "../issue-refs.ts";
import { IssuePriority, ItemStatus } from "../issues.ts";
import { MentionRef, PrincipalRef } from "./envelope.ts";
import { changesMoreThan, filled, inWorkspace } from "./fields.ts";
import { ObjectVisibility } from "./visibility.ts";

/** An item's natural key: finds it in a store whose entity ids differ. */
export const ItemKey = z.object({
  source: z.string().min(1).max(64),
  sourceId: z.string().min(1).max(1000),
});
export type ItemKey = z.infer<typeof ItemKey>;

export const inItem = { itemId: z.guid(), ...inWorkspace, itemKey: ItemKey.optional() };

export const ItemLink = z.object({
  url: z.url().max(2000),
  title: z.string().min(1).max(300).optional(),
});
export type ItemLink = z.infer<typeof ItemLink>;

/** Where a synced item lives in its tracker. */
export const ItemTrackerSource = z.object({
  provider: filled,
  externalId: filled,
  url: z.url(),
  /** The tracker's team or project. */
  scopeKey: filled.optional(),
});
export type ItemTrackerSource = z.infer<typeof ItemTrackerSource>;

export const ItemCreated = z.object({
  itemId: z.guid(),
  ...inWorkspace,
  ref: ItemRef,
  title: filled,
  description: z.string().optional(),
  status: ItemStatus,
  assignee: PrincipalRef.optional(),
  visibility: ObjectVisibility.optional(),
});
export type ItemCreated = z.infer<typeof ItemCreated>;

/** An absent field changes nothing. */
export const ItemUpdated = z
  .object({
    ...inItem,
    title: filled.optional(),
    description: z.string().optional(),
    labels: z.array(z.string().min(1).max(100)).max(50).optional(),
    links: z.array(ItemLink).max(50).optional(),
    parentId: z.guid().nullable().optional(),
    blockedBy: z.array(z.guid()).max(50).optional(),
  })
  .refine(changesMoreThan(inItem), { error: "an item update must change at least one field" });
export type ItemUpdated = z.infer<typeof ItemUpdated>;

export const ItemStatusChanged = z.object({ ...inItem, status: ItemStatus });
export type ItemStatusChanged = z.infer<typeof ItemStatusChanged>;

export const ItemAssigned = z.object({ ...inItem, assignee: PrincipalRef.nullable() });
export type ItemAssigned = z.infer<typeof ItemAssigned>;

export const ItemPrioritized = z.object({ ...inItem, priority: IssuePriority });
export type ItemPrioritized = z.infer<typeof ItemPrioritized>;

export const ItemCommentPosted = z.object({
  ...inItem,
  commentId: filled,
  text: filled,
  mentions: z.array(MentionRef).optional(),
});
export type ItemCommentPosted = z.infer<typeof ItemCommentPosted>;

export const ItemSessionLinked = z.object({
  ...inItem,
  sessionId: z.guid(),
  agent: z.string().optional(),
});
export type ItemSessionLinked = z.infer<typeof ItemSessionLinked>;

/** What is left of a deleted item: the ref that people knew it by. */
export const ItemRefRecord = z.object({ ...inItem, ref: filled });
export type ItemRefRecord = z.infer<typeof ItemRefRecord>;

/** The hosted workspace gave an item from a laptop its ref. The old one still finds it. */
export const ItemRefAllocated = z.object({
  itemId: z.guid(),
  ...inWorkspace,
  ref: WorkspaceItemRef,
  deviceRef: z.string().min(1).max(64),
});
export type ItemRefAllocated = z.infer<typeof ItemRefAllocated>;

export const ItemShareRetiredReason = z.enum(["unpublished", "owner_gone", "key", "left"]);
export type ItemShareRetiredReason = z.infer<typeof ItemShareRetiredReason>;

/** Whether a teammate's published item still shows here. */
export const ItemShareState = z.object({
  ...inItem,
  /** The teammate's device principal. */
  owner: z.guid(),
  repo: z.string().min(1).max(300),
  shared: z.boolean(),
  reason: ItemShareRetiredReason.optional(),
});
export type ItemShareState = z.infer<typeof ItemShareState>;
