import { z } from "zod";
import { IsoDateTime } from "./events/envelope.ts";
import { count } from "./events/fields.ts";

/** The first record of a backup of a tenant's events. */
export const EventsBackupHeader = z.object({
  kind: z.literal("quillmere-events-backup"),
  v: z.literal(1),
  tenantId: z.guid(),
  exportedAt: IsoDateTime,
  eventCount: count,
});
export type EventsBackupHeader = z.infer<typeof EventsBackupHeader>;
