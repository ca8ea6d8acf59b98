import { universalSearch } from "../search/universal.ts";
import type { Router } from "./router.ts";

export const searchRouter: Router = {
  reader: {
    "search.universal": universalSearch,
  },
};
