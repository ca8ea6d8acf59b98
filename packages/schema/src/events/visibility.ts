import { z } from "zod";
import { inSession, inWorkspace } from "./fields.ts";

/** "restricted": its creator, the admins and the people let in. An object starts as "workspace". */
export const ObjectVisibility = z.enum(["workspace", "restricted"]);
export type ObjectVisibility = z.infer<typeof ObjectVisibility>;

export const VisibleObjectKind = z.enum(["session", "item", "thread", "doc", "memory_source"]);
export type VisibleObjectKind = z.infer<typeof VisibleObjectKind>;

const inItem = { itemId: z.guid(), ...inWorkspace };
const inMemorySource = { memorySourceId: z.guid(), ...inWorkspace };
const scope = { scope: ObjectVisibility };
const principal = { principalId: z.guid() };

export const SessionVisibilitySet = z.object({ ...inSession, ...scope });
export type SessionVisibilitySet = z.infer<typeof SessionVisibilitySet>;

export const SessionAccessGranted = z.object({ ...inSession, ...principal });
export type SessionAccessGranted = z.infer<typeof SessionAccessGranted>;

/** Takes back every earlier grant to this principal. */
export const SessionAccessRevoked = z.object({ ...inSession, ...principal });
export type SessionAccessRevoked = z.infer<typeof SessionAccessRevoked>;

export const ItemVisibilitySet = z.object({ ...inItem, ...scope });
export type ItemVisibilitySet = z.infer<typeof ItemVisibilitySet>;

export const ItemAccessGranted = z.object({ ...inItem, ...principal });
export type ItemAccessGranted = z.infer<typeof ItemAccessGranted>;

export const MemorySourceVisibilitySet = z.object({ ...inMemorySource, ...scope });
export type MemorySourceVisibilitySet = z.infer<typeof MemorySourceVisibilitySet>;

export const MemorySourceAccessGranted = z.object({ ...inMemorySource, ...principal });
export type MemorySourceAccessGranted = z.infer<typeof MemorySourceAccessGranted>;
