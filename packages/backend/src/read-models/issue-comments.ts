import type { IssueComment } from "@quillmere/schema/procedures/issues.ts";
import type { Sql } from "../store/sql.ts";
import type { ReadModel } from "./read-model.ts";

/** What people wrote under the workspace's own issues. */
export const issueComments: ReadModel = {
  version: 1,
  tables: `
    CREATE TABLE issue_comments (
      event_id TEXT PRIMARY KEY,
      item_id TEXT NOT NULL,
      comment_id TEXT NOT NULL,
      author_id TEXT NOT NULL,
      occurred_at TEXT NOT NULL,
      text TEXT NOT NULL,
      mentions TEXT NOT NULL
    ) STRICT;
    CREATE INDEX issue_comments_by_item ON issue_comments (item_id, event_id);
  `,
  fold(sql, events) {
    for (const { type, payload, id, actor, occurredAt } of events) {
      if (type !== "quillmere.item.comment_posted") continue;
      const { itemId, commentId, text, mentions = [] } = payload;
      sql.run`
        INSERT INTO issue_comments VALUES (${id}, ${itemId}, ${commentId}, ${actor.id},
          ${occurredAt}, ${text}, ${JSON.stringify(mentions)})`;
    }
  },
};

/** Oldest first. */
export function commentsOf(
  sql: Sql,
  itemId: string,
  names: ReadonlyMap<string, string>,
): IssueComment[] {
  const rows = sql.all<Record<string, string>>`
    SELECT * FROM issue_comments WHERE item_id = ${itemId} ORDER BY event_id`;
  return rows.map(({ event_id = "", comment_id = "", author_id = "", ...row }) => ({
    commentId: comment_id,
    eventId: event_id,
    authorPrincipalId: author_id,
    authorName: names.get(author_id) ?? null,
    source: "quillmere",
    occurredAt: row.occurred_at ?? "",
    text: row.text ?? "",
    mentions: JSON.parse(row.mentions ?? "[]"),
  }));
}
