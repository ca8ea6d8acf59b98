import { saveDoc } from "./offers/doc.ts";
import { assignIssue, draftIssue } from "./offers/issue.ts";
import type { Offer } from "./offers/offer.ts";
import { dispatchRun } from "./offers/run.ts";
import { listDocs, readDoc, searchDocs } from "./reads/docs.ts";
import { draftPrompt, listIssues, readIssue } from "./reads/issues.ts";
import type { Read } from "./reads/read.ts";
import { listSessions, readSession, readTranscript } from "./reads/sessions.ts";
import { followLinks, listPeople, readAttention, search, whereRunsGo } from "./reads/workspace.ts";

/** All that the assistant can look at. None of it writes. */
export const READS: Record<string, Read> = {
  search,
  what_needs_attention: readAttention,
  list_issues: listIssues,
  read_issue: readIssue,
  list_sessions: listSessions,
  read_session: readSession,
  read_transcript: readTranscript,
  list_docs: listDocs,
  search_docs: searchDocs,
  read_doc: readDoc,
  list_people: listPeople,
  follow_links: followLinks,
  draft_prompt: draftPrompt,
  where_runs_go: whereRunsGo,
};

/** All that it can suggest. `decide-proposal.ts` has what an Apply does. */
export const OFFERS: Record<string, Offer> = {
  dispatch_session: dispatchRun,
  draft_issue: draftIssue,
  assign_issue: assignIssue,
  save_doc: saveDoc,
};
