/*
 * Answers a settings summary with two counts: workspace members and the harnesses found.
 */
import { harnessesIn } from "../read-models/rosters.ts";
import type { Router } from "./router.ts";

export const settingsRouter: Router = {
  reader: {
    "settings.summary": (context) => ({
      people: context.workspace.members.length,
      agents: harnessesIn(context).size,
    }),
  },
};
