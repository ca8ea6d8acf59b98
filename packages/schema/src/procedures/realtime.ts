import { z } from "zod";
import { harmlessTwice, mutation } from "./procedure.ts";

/**
 * A session, a doc, or the workspace: its event "rest" is `true` from when nothing changes there, so
 * that what was read stays as it is, and `false` again at the next change.
 */
const channel = z.string().regex(/^(?:workspace|(?:session|doc):[A-Za-z0-9][A-Za-z0-9_-]{0,127})$/);

export const realtimeProcedures = {
  /** A ticket opens one stream of the channel, once. */
  "realtime.ticket": harmlessTwice(mutation(z.object({ channel })).answers<{ ticket: string }>()),
};
