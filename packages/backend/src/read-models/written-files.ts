import { markedFile } from "@quillmere/api-client/git/file-marks.ts";
import type {
  ChangingCommit,
  CommitSession,
} from "@quillmere/schema/procedures/machine/commits.ts";
import type { ReadContext } from "../context.ts";
import type { Sql } from "../store/sql.ts";
import type { ReadModel } from "./read-model.ts";
import { canOpenSession } from "./session-access.ts";

/** Git notes whole seconds. */
const SECOND_MS = 1000;

/** What sessions left in files, in their turns and in their commits. */
export const writtenFiles: ReadModel = {
  version: 2,
  tables: `
    CREATE TABLE written_files (
      path TEXT NOT NULL,
      mark TEXT NOT NULL,
      session_id TEXT NOT NULL,
      event_id TEXT NOT NULL,
      root TEXT NOT NULL,
      is_committed INTEGER NOT NULL,
      began_at INTEGER NOT NULL,
      ended_at INTEGER NOT NULL,
      PRIMARY KEY (path, mark, session_id, event_id)
    ) STRICT, WITHOUT ROWID;
  `,
  fold(sql, events) {
    for (const { type, payload, id } of events) {
      if (type !== "quillmere.session.files_changed" || payload.span === "between_turns") continue;
      const { sessionId, root, span, files } = payload;
      const [began, ended] = [Date.parse(payload.startedAt), Date.parse(payload.endedAt)];
      for (const file of files) {
        const { path, marks, parts } = markedFile(file, root);
        // A commit holds what a turn wrote: its parts are known from there.
        for (const mark of span === "commit" ? marks : new Set([...marks, ...parts])) {
          sql.run`
            INSERT INTO written_files VALUES (${path}, ${mark}, ${sessionId}, ${id}, ${root},
              ${span === "commit" ? 1 : 0}, ${began}, ${ended}) ON CONFLICT DO NOTHING`;
        }
      }
    }
  },
};

interface Writing {
  session_id: string;
  event_id: string;
  root: string;
  is_committed: number;
  began_at: number;
  ended_at: number;
  repository: string | null;
  title: string | null;
  agent: string | null;
}

/** The repository that is asked about. */
interface Place {
  repository: string | null;
  roots: readonly string[];
}

/** The sessions that wrote what others committed, or what was committed anew. */
export function writersOfCommits(
  context: ReadContext,
  place: Place,
  commits: readonly ChangingCommit[],
): CommitSession[] {
  return commits.flatMap((commit) => {
    const found = new Map<string, Writing>();
    for (const file of commit.files) {
      for (const writing of writersOf(context, place, commit, file)) {
        if (!found.has(writing.session_id)) found.set(writing.session_id, writing);
      }
    }
    return [...found.values()].map(({ session_id, title, agent, event_id }) => ({
      sha: commit.sha,
      sessionId: session_id,
      title,
      agent,
      atEventId: event_id,
      committedAt: commit.committedAt,
    }));
  });
}

/** Behind a person's own commit also those whose work is only a part of what it does to a file. */
function writersOf(
  context: ReadContext,
  place: Place,
  commit: ChangingCommit,
  { path, marks, parts }: ChangingCommit["files"][number],
): Writing[] {
  const known = [marks, ...(commit.isOwn ? parts.map((part) => [part]) : [])];
  return known.flatMap((one) => {
    return writerOf(context.sql, path, writingsOf(context, place, commit, path, one)) ?? [];
  });
}

/** What may have come into the commit, the latest first. */
function writingsOf(
  context: ReadContext,
  { repository, roots }: Place,
  { authoredAt, committedAt, isOwn }: ChangingCommit,
  path: string,
  marks: readonly string[],
): Writing[] {
  const rows = context.sql.all<Writing>`
    SELECT written_files.*, repository, row ->> '$.idle.displayTitle' AS title,
      row ->> '$.idle.attributes.agent' AS agent
    FROM written_files JOIN session_rows USING (session_id)
    WHERE path = ${path} AND mark IN (${marks[0] ?? ""}, ${marks[1] ?? ""})
    ORDER BY is_committed DESC, ended_at DESC`;
  return rows.filter((row) => {
    const isHere = roots.includes(row.root) || (repository && row.repository === repository);
    // What was written before the turn came into the folder by git: others wrote it.
    const isTheirs = row.is_committed
      ? row.ended_at < Date.parse(committedAt) + SECOND_MS
      : isOwn && row.began_at < Date.parse(authoredAt) + SECOND_MS;
    return isHere && isTheirs && canOpenSession(context, row.session_id);
  });
}

/** All agents in a folder see the same files change: it was the one that edited this file. */
function writerOf(sql: Sql, path: string, [last, ...earlier]: Writing[]): Writing | undefined {
  if (!last || last.is_committed) return last;
  const meanwhile = earlier.filter(({ ended_at }) => ended_at > last.began_at);
  const isAlone = meanwhile.every(({ session_id }) => session_id === last.session_id);
  return isAlone ? last : [last, ...meanwhile].find((one) => hasEdited(sql, one, path));
}

function hasEdited(sql: Sql, { session_id, root }: Writing, path: string): boolean {
  const edited = sql.get`
    SELECT 1 FROM edited_paths, json_each(edited_paths.paths)
    WHERE session_id = ${session_id} AND value IN (${path}, ${`${root}/${path}`})`;
  return edited !== undefined;
}
