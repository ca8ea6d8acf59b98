import { issueDetail } from "../issues/issue-detail.ts";
import { listIssues } from "../read-models/issue-rows.ts";
import type { Router } from "./router.ts";

export const issuesRouter: Router = {
  main: {
    "issues.detail": issueDetail,
  },
  reader: {
    "issues.list": listIssues,
  },
};
