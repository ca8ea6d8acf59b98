import type {
  IssueCommit,
  IssueDetail,
  IssueRailSession,
} from "@quillmere/schema/procedures/issues.ts";
import type { SessionRow } from "@quillmere/schema/procedures/session-records.ts";
import { sanitizeRemoteUrl } from "@quillmere/schema/repository.ts";
import type { ReadContext } from "../read-context.ts";
import { commitsOf } from "../read-models/commits.ts";
import { commentsOf } from "../read-models/issue-comments.ts";
import { issueRow } from "../read-models/issue-rows.ts";
import { itemState, itemWithRef } from "../read-models/items.ts";
import { evidenceFor } from "../read-models/named-issues.ts";
import { namesIn } from "../read-models/names.ts";
import { type RowContext, sessionsOnItem } from "../read-models/session-list.ts";
import { foldedSession } from "../read-models/session-rows.ts";
import { notFound } from "../refusal.ts";
import { commitSubjects } from "../sessions/neighbors.ts";
import { decisionsAbout } from "./decisions.ts";

/** All that is known of one issue, by its id, its ref or the key of a ticket. */
export function issueDetail(
  context: RowContext,
  { entityId: idOrRef }: { entityId: string },
): IssueDetail {
  const { sql } = context;
  const byRef = () => itemWithRef(context, idOrRef.toUpperCase())?.entityId ?? "";
  const issue = issueRow(context, idOrRef) ?? issueRow(context, byRef());
  if (!issue) throw notFound();
  const { entityId, kind } = issue;
  const isOurs = kind === "item";
  const state = itemState(sql, entityId);
  const sessions = sessionsOnItem(context, entityId).sort(
    (a, b) => Number(b.live) - Number(a.live),
  );
  return {
    issue,
    itemId: isOurs ? entityId : null,
    createdAt: (isOurs && state?.createdAt) || null,
    description: state?.facts.description?.value || null,
    sessions: sessions.map((session) => railSession(context, session, entityId)),
    decisions: decisionsAbout(context, entityId, sessions),
    commits: commitsIn(context, sessions),
    comments: commentsOf(sql, entityId, namesIn(context)),
  };
}

function railSession({ sql }: ReadContext, session: SessionRow, itemId: string): IssueRailSession {
  const { entityId, sessionId, displayTitle, attributes, live, concluded, outcome } = session;
  const { lastEventAt, startedAt } = session;
  const state = foldedSession(sql, sessionId);
  return {
    entityId,
    sessionId,
    displayTitle,
    attributes,
    live,
    concluded,
    outcome,
    lastEventAt,
    startedAt,
    linkKind: state?.itemId?.value === itemId ? "written" : "inferred",
    evidence: evidenceFor(sql, sessionId, itemId),
  };
}

function commitsIn({ sql }: ReadContext, sessions: readonly SessionRow[]): IssueCommit[] {
  return sessions
    .flatMap(({ sessionId }) => {
      const subjects = commitSubjects(sql, sessionId);
      return commitsOf(sql, sessionId).map((commit) => ({
        ...commit,
        message: subjects.get(commit.sha) ?? null,
      }));
    })
    .sort((a, b) => (a.committed_at < b.committed_at ? 1 : -1))
    .map(({ sha, repo, remote_url, message }) => ({
      sha,
      repo,
      message,
      remoteUrl: sanitizeRemoteUrl(remote_url) ?? null,
    }));
}
