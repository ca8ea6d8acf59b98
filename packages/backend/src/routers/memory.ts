import { memoryMoment } from "../memory/moment.ts";
import { recall } from "../memory/recall.ts";
import { weekRecap } from "../memory/recap.ts";
import { markShareable, reviewMemories } from "../memory/review.ts";
import { memorySettings, readHistory } from "../memory/settings-view.ts";
import { setUpMemory } from "../memory/setup.ts";
import type { Router } from "./router.ts";

export const memoryRouter: Router = {
  main: {
    "memory.readHistory": readHistory,
    "memory.settings": memorySettings,
  },
  reader: {
    "memory.moment": memoryMoment,
    "memory.recall": recall,
    "memory.recap": weekRecap,
    "memory.review": reviewMemories,
  },
  writer: {
    "memory.markShareable": markShareable,
    "memory.setUp": setUpMemory,
  },
};
