/*
 * Binds the memory procedures to their handlers, grouped by the kind of context that they run in.
 * Only the settings take a detour: the model is worked out first, then handed as input to
 * "notes.settings", which runs as a reader.
 */
import { memoryMoment } from "../memory/moment.ts";
import { memoryModel } from "../memory/price.ts";
import { recall } from "../memory/recall.ts";
import { weekRecap } from "../memory/recap.ts";
import { markShareable, reviewMemories } from "../memory/review.ts";
import { readHistory, setUpMemory } from "../memory/set-up.ts";
import type { Router } from "./router.ts";

export const memoryRouter: Router = {
  main: {
    "memory.readHistory": readHistory,
    "memory.settings": async (context) =>
      context.call("notes.settings", await memoryModel(context)),
    "memory.setUp": setUpMemory,
  },
  reader: {
    "memory.moment": memoryMoment,
    "memory.recall": recall,
    "memory.recap": weekRecap,
    "memory.review": reviewMemories,
  },
  writer: {
    "memory.markShareable": markShareable,
  },
};
