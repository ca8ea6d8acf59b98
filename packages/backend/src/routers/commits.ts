import { sessionsOfCommits } from "../read-models/commits.ts";
import { writersOfCommits } from "../read-models/written-files.ts";
import type { Router } from "./router.ts";

export const commitsRouter: Router = {
  main: {
    "commits.sessions": (context, { shas }) => sessionsOfCommits(context, shas),
    "commits.writers": (context, { commits, ...place }) =>
      writersOfCommits(context, place, commits),
  },
};
