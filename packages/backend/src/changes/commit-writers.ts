import type {
  ChangingCommit,
  CommitSession,
} from "@quillmere/schema/procedures/machine/commits.ts";
import type { ReadContext } from "../context.ts";
import { canOpenSession } from "../read-models/session-access.ts";
import { OF_TURN } from "../read-models/written-files.ts";
import { part, type Sql, type SqlPart } from "../store/sql.ts";
import {
  type ChangedFile,
  changedInTurn,
  editedLines,
  type LinesOfFile,
  linesOfCommands,
} from "./own-lines.ts";
import { linesOfEdit, reportedEdits } from "./reported-edits.ts";
import type { RecordedTurn } from "./turn.ts";

/** Git notes whole seconds. */
const SECOND_MS = 1000;
/** Work that waited longer for its commit is not looked for. */
const MOST_TURNS = 100;

/** The repository that is asked about. */
interface Place {
  repository: string | null;
  roots: readonly string[];
}

type Writing = Pick<RecordedTurn, "session_id" | "event_id">;

/** The sessions that wrote what commits hold. */
export function writersOfCommits(
  context: ReadContext,
  place: Place,
  commits: readonly ChangingCommit[],
): CommitSession[] {
  return commits.flatMap((commit) => {
    const writings = [
      ...(commit.isMade ? [] : committedBefore(context, place, commit)),
      ...(commit.isOwn ? writersOfLines(context, place, commit) : []),
    ];
    // Each session once, at the first of its writings: later entries of a map win, hence reversed.
    const found = new Map(writings.toReversed().map((writing) => [writing.session_id, writing]));
    return [...found.values()].map(({ session_id, event_id }) => ({
      sha: commit.sha,
      sessionId: session_id,
      ...namesOf(context.sql, session_id),
      atEventId: event_id,
      committedAt: commit.committedAt,
    }));
  });
}

function namesOf(sql: Sql, sessionId: string): Pick<CommitSession, "title" | "agent"> {
  const names = sql.get<Pick<CommitSession, "title" | "agent">>`
    SELECT row ->> '$.idle.displayTitle' AS title, row ->> '$.idle.attributes.agent' AS agent
    FROM session_rows WHERE session_id = ${sessionId}`;
  return names ?? { title: null, agent: null };
}

/** Who made the same change to a file in an earlier commit, the latest for each file. */
function committedBefore(
  context: ReadContext,
  place: Place,
  commit: ChangingCommit,
): RecordedTurn[] {
  return commit.files.flatMap(({ path, marks }) => {
    const isSame = part`path = ${path}
      AND mark IN (SELECT value FROM json_each(${JSON.stringify(marks)}))`;
    return writingsOf(context, place, commit, isSame, 1);
  });
}

/**
 * Who wrote the lines of a commit. An edit tells more than a command that ran meanwhile; of two who wrote
 * the same line the later one counts.
 */
function writersOfLines(context: ReadContext, place: Place, commit: ChangingCommit): Writing[] {
  const left = new Map(commit.files.map(({ path, lines }) => [path, lines]));
  const isTurn = part`mark = ${OF_TURN}
    AND path IN (SELECT value FROM json_each(${JSON.stringify([...left.keys()])}))`;
  const until = {
    authoredAt: Date.parse(commit.authoredAt) + SECOND_MS,
    committedAt: Date.parse(commit.committedAt) + SECOND_MS,
  };
  const { sql } = context;
  const changes = new Map<RecordedTurn, ChangedFile[]>();
  const editors = writingsOf(context, place, commit, isTurn, MOST_TURNS).filter((turn) => {
    const changed = left.size > 0 ? changedInTurn(sql, turn, left) : [];
    if (changed.length > 0) changes.set(turn, changed);
    return changed.length > 0 && claims(left, editedLines(sql, turn, changed, until));
  });
  const others = reportedEdits(sql, place.roots, [...left.keys()], until.committedAt)
    .filter(({ session_id }) => canOpenSession(context, session_id))
    .filter((edit) => left.size > 0 && claims(left, linesOfEdit(sql, edit, place.roots, left)));
  if (commit.isMade) return [...editors, ...others];
  const runners = [...changes].filter(([turn, changed]) => {
    return left.size > 0 && claims(left, linesOfCommands(sql, turn, changed, until));
  });
  return [...editors, ...others, ...runners.map(([turn]) => turn)];
}

/** Takes lines from those that nobody claimed so far, and tells whether there were any. */
function claims(left: Map<string, readonly string[]>, own: readonly LinesOfFile[]): boolean {
  let isAny = false;
  for (const { path, lines } of own) {
    const unclaimed = left.get(path) ?? [];
    const others = unclaimed.filter((line) => !lines.includes(line));
    isAny ||= others.length < unclaimed.length;
    if (others.length > 0) left.set(path, others);
    else left.delete(path);
  }
  return isAny;
}

/** What may have come into the commit, the latest first. */
function writingsOf(
  context: ReadContext,
  { repository, roots }: Place,
  { committedAt }: ChangingCommit,
  isMeant: SqlPart,
  most: number,
): RecordedTurn[] {
  const writings = context.sql.each<RecordedTurn>`
    SELECT DISTINCT session_id, event_id, root, began_at, ended_at
    FROM written_files JOIN session_rows USING (session_id)
    WHERE ${isMeant} AND began_at < ${Date.parse(committedAt) + SECOND_MS}
      AND (repository = ${repository} OR root IN (SELECT value FROM json_each(${JSON.stringify(roots)})))
    ORDER BY ended_at DESC`;
  const found: RecordedTurn[] = [];
  for (const writing of writings) {
    if (canOpenSession(context, writing.session_id)) found.push(writing);
    if (found.length === most) break;
  }
  return found;
}
