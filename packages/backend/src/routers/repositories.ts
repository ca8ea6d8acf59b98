import { knownRepositories } from "../read-models/repositories.ts";
import type { Router } from "./router.ts";

export const repositoriesRouter: Router = {
  reader: {
    "repositories.list": knownRepositories,
  },
};
