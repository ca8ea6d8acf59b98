import { z } from "zod";
import { HostedImportRequest, type HostedImportResult } from "../../hosted-import.ts";
import {
  IssueShareImport,
  type IssueShareImportResult,
  type IssueSharePublish,
  IssueShareRetire,
} from "../../issue-share.ts";
import { canWait, harmlessTwice, mutation, neverBatched, query } from "../procedure.ts";

/** Issues that come from, or go to, other stores. Each write may be told again: it adds what is new. */
export const issueShareProcedures = {
  "hosted.importIssues": canWait(
    harmlessTwice(mutation(HostedImportRequest).answers<HostedImportResult>()),
  ),
  "issueShare.import": canWait(
    harmlessTwice(mutation(IssueShareImport).answers<IssueShareImportResult>()),
  ),
  /** What belongs into one repository, by `repositoryName`. */
  "issueShare.publish": neverBatched(
    query(z.object({ repo: z.string().min(1).max(300) })).answers<IssueSharePublish>(),
  ),
  "issueShare.retire": harmlessTwice(mutation(IssueShareRetire).answers<{ retired: string[] }>()),
};
