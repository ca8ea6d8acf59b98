import { issueBrief } from "../issues/issue-brief.ts";
import type { Router } from "./router.ts";

export const briefsRouter: Router = {
  main: {
    "briefs.detail": issueBrief,
    // A brief is put together when it is read, out of what is kept: nothing has to be prepared.
    "briefs.warm": () => null,
  },
};
