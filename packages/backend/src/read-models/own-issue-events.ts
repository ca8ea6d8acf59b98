import { eventSubject } from "@quillmere/schema/events/subject.ts";
import type { LoggedEvent } from "@quillmere/schema/events/types.ts";
import {
  SHARED_ITEM_EVENT_TYPES,
  SHARED_PROJECT_EVENT_TYPES,
} from "@quillmere/schema/issue-share.ts";
import type { StoredEvent } from "../store/event-log.ts";
import type { ReadModel } from "./read-model.ts";

/**
 * Where the log holds what the person and their agents did to issues and projects, which is what their
 * team is told; and the repositories that projects belong to.
 */
export const ownIssueEvents: ReadModel = {
  version: 1,
  tables: `
    CREATE TABLE own_issue_events (
      subject_id TEXT NOT NULL,
      arrival INTEGER NOT NULL,
      PRIMARY KEY (subject_id, arrival)
    ) STRICT, WITHOUT ROWID;
    CREATE TABLE project_repositories (
      project_id TEXT NOT NULL,
      full_name TEXT NOT NULL,
      PRIMARY KEY (project_id, full_name)
    ) STRICT, WITHOUT ROWID;
  `,
  fold(sql, events) {
    for (const event of events) {
      const { type, payload, arrival } = event;
      if (type === "quillmere.project.repository_linked") {
        sql.run`
          INSERT INTO project_repositories VALUES (${payload.projectId}, ${payload.fullName})
          ON CONFLICT DO NOTHING`;
      }
      const subjectId = isOwn(event) && sharedSubjectOf(event);
      if (subjectId) sql.run`INSERT INTO own_issue_events VALUES (${subjectId}, ${arrival})`;
    }
  },
};

const isOwn = ({ from }: StoredEvent) => from !== "git" && from !== "relay";

const OF_ITEMS: ReadonlySet<string> = new Set(SHARED_ITEM_EVENT_TYPES);
const OF_PROJECTS: ReadonlySet<string> = new Set(SHARED_PROJECT_EVENT_TYPES);

/** The issue or project that an event is about, as far as teams share it. */
export function sharedSubjectOf(event: LoggedEvent): string | undefined {
  const { itemId, projectId } = eventSubject(event);
  if (OF_ITEMS.has(event.type)) return itemId;
  if (OF_PROJECTS.has(event.type)) return projectId;
  return event.type === "quillmere.entity.remapped" ? event.payload.entityId : undefined;
}
