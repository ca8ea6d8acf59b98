import { writersOfCommits } from "../changes/commit-writers.ts";
import { sessionsOfCommits } from "../read-models/commits.ts";
import type { Router } from "./router.ts";

export const commitsRouter: Router = {
  main: {
    "commits.sessions": (context, { shas }) => sessionsOfCommits(context, shas),
  },
  reader: {
    "commits.writers": (context, { commits, ...place }) =>
      writersOfCommits(context, place, commits),
  },
};
