import { z } from "zod";
import { harmlessTwice, mutation } from "./procedure.ts";

export const realtimeProcedures = {
  /** A ticket opens one stream of the channel, once. */
  "realtime.ticket": harmlessTwice(
    mutation(
      z.object({ channel: z.string().regex(/^(?:session|doc):[A-Za-z0-9][A-Za-z0-9_-]{0,127}$/) }),
    ).answers<{ ticket: string }>(),
  ),
};
