import { z } from "zod";
import { InboxBox, InboxChange, type InboxRow, MOST_INBOX_ROWS } from "../inbox.ts";
import { mutation, NoInput, query } from "./procedure.ts";

const Target = z.union([z.object({ itemEntityId: z.guid() }), z.object({ sessionId: z.guid() })]);

export const inboxProcedures = {
  "inbox.forward": mutation(
    z.object({
      target: Target,
      to: z.array(z.guid()).min(1, "Choose who gets it.").max(20, "Choose at most 20 people."),
      note: z
        .string()
        .min(1)
        .max(2000, "The note is longer than 2,000 characters. Shorten it.")
        .optional(),
    }),
  ).answers<null>(),
  /** Keys that name no row of the caller are passed over. */
  "inbox.mark": mutation(
    InboxChange.extend({ keys: z.array(z.string().max(200)).max(MOST_INBOX_ROWS) }),
  ).answers<null>(),
  /** How many rows the box "unread" holds. */
  "inbox.unread": query(NoInput).answers<{ unread: number }>(),
  /** Newest first. */
  "inbox.view": query(
    z.object({
      box: InboxBox,
      limit: z.int().min(1).max(MOST_INBOX_ROWS).default(MOST_INBOX_ROWS),
    }),
  ).answers<InboxRow[]>(),
};
