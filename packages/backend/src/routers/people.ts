/*
 * Serves the list of people straight from the rosters.
 */
import { peopleRows } from "../read-models/rosters.ts";
import type { Router } from "./router.ts";

export const peopleRouter: Router = {
  reader: {
    "people.list": peopleRows,
  },
};
