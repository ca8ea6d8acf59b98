import { memoryMoment } from "../memory/moment.ts";
import { recall } from "../memory/recall.ts";
import { weekRecap } from "../memory/recap.ts";
import { markShareable, reviewMemories } from "../memory/review.ts";
import { readHistory, setUpMemory } from "../memory/set-up.ts";
import { memorySettings } from "../memory/settings-view.ts";
import type { Router } from "./router.ts";

export const memoryRouter: Router = {
  main: {
    "memory.readHistory": readHistory,
    "memory.settings": memorySettings,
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
