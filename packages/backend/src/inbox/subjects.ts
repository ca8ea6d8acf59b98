import type { InboxDetail, InboxRow } from "@quillmere/schema/inbox.ts";
import type { ItemStatus, ShownStatusCategory } from "@quillmere/schema/issues.ts";
import { forgottenIn } from "../memory/forgotten.ts";
import type { ReadContext } from "../read-context.ts";
import { commitsOf } from "../read-models/commits.ts";
import { conclusionOf } from "../read-models/conclusions.ts";
import type { StoredIssue } from "../read-models/item-state.ts";
import { memoriesOf } from "../read-models/memories.ts";
import { canOpenSession } from "../read-models/session-access.ts";
import { sessionRow } from "../read-models/session-list.ts";
import type { OwnNews } from "./own-news.ts";

/** What a row is about, in the words of now. */
export type Subject = Pick<InboxRow, "item" | "session" | "text"> & { detail?: InboxDetail };

/** Issues of trackers have more states than ours: some have no word here. */
const NATIVE_STATUS: Partial<Record<ShownStatusCategory, ItemStatus>> = {
  backlog: "backlog",
  in_progress: "doing",
  in_review: "in_review",
  done: "done",
  canceled: "done",
};

/** What a row of the inbox is about; nothing while that has no name yet. */
export function subjectOf(context: ReadContext, news: OwnNews): Subject | undefined {
  switch (news.kind) {
    case "item_assigned":
    case "comment":
    case "item_status":
      return issueOf(context, news.aboutId);
    case "team_added": {
      const team = namedIn(context, news.aboutId);
      return team && { detail: { team } };
    }
    case "project_lead": {
      const project = namedIn(context, news.aboutId);
      return project && { detail: { project } };
    }
    case "forwarded":
      return issueOf(context, news.aboutId) ?? sessionOf(context, news);
    default:
      return sessionOf(context, news);
  }
}

function issueOf({ sql }: ReadContext, itemId: string): Subject | undefined {
  const issue = sql.get<{ row: string }>`
    SELECT row FROM items WHERE item_id = ${itemId} AND row IS NOT NULL`;
  if (!issue) return undefined;
  const { ref, title, kind, statusCategory }: StoredIssue = JSON.parse(issue.row);
  return { item: { entityId: itemId, ref, title, kind, status: NATIVE_STATUS[statusCategory] } };
}

function namedIn({ sql }: ReadContext, id: string): { entityId: string; name: string } | undefined {
  const found = sql.get<{ name: string | null }>`
    SELECT state ->> '$.facts.name.value' AS name FROM teams WHERE team_id = ${id}
    UNION ALL SELECT state ->> '$.facts.name.value' FROM projects WHERE project_id = ${id}`;
  return found?.name ? { entityId: id, name: found.name } : undefined;
}

function sessionOf(context: ReadContext, { aboutId, kind, actorId }: OwnNews): Subject | undefined {
  const row = sessionRow(context, aboutId);
  if (!row) return undefined;
  const { sessionId, entityId, displayTitle: title, attributes, work } = row;
  const { agent } = attributes;
  const issue = work.primary?.entityId
    ? {
        entityId: work.primary.entityId,
        ref: work.primary.ref,
        kind: work.primary.kind,
        title: work.primary.title ?? "",
      }
    : undefined;
  const session = { sessionId, entityId, title, ...(agent && { agent }) };
  const conclusion = kind === "session_concluded" ? conclusionFacts(context, sessionId) : undefined;
  const access = actorId && kind === "access_request" && accessOf(context, sessionId, actorId);
  return {
    session,
    ...(conclusion && { text: conclusion.text }),
    detail: {
      ...(issue && { issue }),
      ...(access && { access }),
      ...(conclusion && {
        ...conclusion.detail,
        contributors: row.participants.map(({ principalId, kind: who, name }) => {
          return { principalId, kind: who, ...(name && { name }) };
        }),
      }),
    },
  };
}

function conclusionFacts(
  { sql }: ReadContext,
  sessionId: string,
): { text?: string; detail: InboxDetail } {
  const { distillate } = conclusionOf(sql, sessionId);
  const written = distillate?.status === "ok" ? distillate : undefined;
  const remembered = memoriesOf(sql, sessionId).filter(
    ({ memoryType }) => memoryType === "Decision",
  );
  const isForgotten = forgottenIn(sql);
  const derived = written?.decisions.flatMap(({ text: statement, citations: [cited = ""] }) =>
    isForgotten(statement) ? [] : [{ statement, citationEventId: cited }],
  );
  return {
    text: written?.outcome.text,
    detail: {
      decisions: [
        ...remembered.map(({ statement, citationEventId }) => ({ statement, citationEventId })),
        ...(derived ?? []),
      ],
      commits: commitsOf(sql, sessionId).length,
      openQuestions: written?.openQuestions.map(({ text }) => text) ?? [],
    },
  };
}

function accessOf({ sql }: ReadContext, sessionId: string, askerId: string): string | undefined {
  const asker = { principalId: askerId, name: null, isAdmin: false };
  return canOpenSession({ sql, caller: asker }, sessionId) ? "granted" : undefined;
}
