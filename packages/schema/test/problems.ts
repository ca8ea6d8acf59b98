import { type EventType, payloadSchemaOf } from "@quillmere/schema/events/types.ts";
import type { z } from "zod";

export const ID = "3f6c1e0a-9b7d-4c55-8a31-5d2f0e9b6c74";
export const OTHER_ID = "a1b2c3d4-0000-0000-0000-000000000001";
export const EVENT_ID = "01JAB3DEF7GHJKMNPQRSTVWXYZ";
export const AT = "2026-11-04T09:30:12.000Z";

/** What the schema says against a record; nothing when it takes it. */
export function problemOf(schema: z.ZodType, record: unknown): string | undefined {
  return schema.safeParse(record).error?.issues[0]?.message;
}

/** The same for an event's payload, which gets the ids of its workspace and of its object. */
export function problemIn(type: EventType, payload: object): string | undefined {
  const [, family] = type.split(".");
  return problemOf(payloadSchemaOf(type), { workspaceId: ID, [`${family}Id`]: ID, ...payload });
}
