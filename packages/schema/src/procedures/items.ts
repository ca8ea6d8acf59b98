import { z } from "zod";
import { IssuePriority, ItemStatus } from "../issues.ts";
import { mutation, typedText } from "./procedure.ts";

const OfItem = z.object({ entityId: z.guid() });
const title = typedText(500, "The title");

export const itemProcedures = {
  "items.assign": mutation(
    OfItem.extend({ assigneePrincipalId: z.guid().nullable() }),
  ).answers<null>(),
  "items.comment": mutation(
    OfItem.extend({ text: typedText(4000, "The comment") }),
  ).answers<null>(),
  "items.create": mutation(
    z.object({
      title,
      projectEntityId: z.guid().nullish(),
      teamEntityId: z.guid().nullish(),
    }),
  ).answers<{ entityId: string; ref: string }>(),
  "items.linkSession": mutation(OfItem.extend({ sessionId: z.guid() })).answers<null>(),
  "items.prioritize": mutation(OfItem.extend({ priority: IssuePriority })).answers<null>(),
  "items.remove": mutation(OfItem).answers<null>(),
  "items.setProject": mutation(
    OfItem.extend({ projectEntityId: z.guid().nullable() }),
  ).answers<null>(),
  "items.setTeam": mutation(OfItem.extend({ teamEntityId: z.guid().nullable() })).answers<null>(),
  /** Changes one thing at a time. An empty description clears it. */
  "items.update": mutation(
    OfItem.extend({
      status: ItemStatus.optional(),
      title: title.optional(),
      description: z
        .string()
        .max(20_000, "The description is longer than 20,000 characters. Shorten it.")
        .optional(),
    }).refine(
      ({ status, title, description }) =>
        [status, title, description].filter((field) => field !== undefined).length === 1,
      "Change one thing of an issue at a time.",
    ),
  ).answers<null>(),
};
