import { importHostedIssues } from "../issues/hosted-issues.ts";
import { issuesToShare } from "../issues/shared-issues.ts";
import { retireIssues, takeIssues } from "../issues/taken-issues.ts";
import type { Router } from "./router.ts";

export const issueShareRouter: Router = {
  reader: {
    "issueShare.publish": issuesToShare,
  },
  writer: {
    "hosted.importIssues": importHostedIssues,
    "issueShare.import": takeIssues,
    "issueShare.retire": retireIssues,
  },
};
