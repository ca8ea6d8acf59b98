import { z } from "zod";
import { HostedImportRequest, type HostedImportResult } from "../../hosted-import.ts";
import {
  IssueShareImport,
  type IssueShareImportResult,
  type IssueSharePublish,
  IssueShareRetire,
} from "../../issue-share.ts";
import { mutation, query } from "../procedure.ts";

/** Issues that come from, or go to, other stores. */
export const machineIssueProcedures = {
  "hosted.importIssues": mutation(HostedImportRequest).answers<HostedImportResult>(),
  "issueShare.import": mutation(IssueShareImport).answers<IssueShareImportResult>(),
  "issueShare.publish": query(
    z.object({ repo: z.string().min(1).max(300) }),
  ).answers<IssueSharePublish>(),
  "issueShare.retire": mutation(IssueShareRetire).answers<{ retired: number }>(),
};
