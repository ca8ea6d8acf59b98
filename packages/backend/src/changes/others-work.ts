import { changedLines, markedFile, newContent } from "@quillmere/computer/git/file-marks.ts";
import type { FilesChangedPayload } from "@quillmere/schema/events/capture.ts";
import type { WorktreeFileChange } from "@quillmere/schema/file-changes.ts";
import { relativePath } from "@quillmere/schema/paths.ts";
import type { TreeRecord } from "../read-models/tree-records.ts";
import { OF_TURN } from "../read-models/written-files.ts";
import type { Sql } from "../store/sql.ts";
import { type TurnLines, turnReader } from "./own-lines.ts";
import { firstCallAt, type RecordedTurn, withSubagents } from "./turn.ts";

/** Answers, for one turn, whether a file in git's record of it is the work of others. */
export type OthersWork = (
  eventId: string,
  record: FilesChangedPayload,
) => (file: WorktreeFileChange) => boolean;

/**
 * Several agents work in one folder: git's record of a turn holds whatever changed meanwhile. A file
 * is others' work when their calls or commits explain its change, and those of this session don't.
 */
export function othersWork(sql: Sql, sessionId: string, turns: readonly TreeRecord[]): OthersWork {
  const edits = editsDuring(sql, sessionId, turns);
  const workOn = workReader(sql);
  return (eventId, { root, startedAt, endedAt, files }) => {
    const times = { began_at: Date.parse(startedAt), ended_at: Date.parse(endedAt) };
    const turn = { session_id: sessionId, event_id: eventId, root, ...times };
    const writings = writingsBeside(sql, turn, files);
    return (file) => {
      const edited = (edits.get(file.path) ?? []).filter(
        ({ at }) => firstCallAt(turn) <= at && at <= turn.ended_at,
      );
      const others = writings.get(relativePath(file.path, root) ?? file.path) ?? [];
      if (edited.length + others.length === 0 || edited.some(({ isOwn }) => isOwn)) return false;
      const works = others
        .filter(({ mark }) => mark === OF_TURN)
        .map((other) => workOn(other, file, turn.ended_at));
      const { marks } = markedFile(file, root);
      const isKnown = edited.length > 0 || works.some(isWriter);
      const isLikely =
        others.some(({ mark }) => marks.includes(mark)) ||
        works.some(({ unsure }) => unsure.length > 0);
      if (!isKnown && !isLikely) return false;
      const own = workOn(turn, file, turn.ended_at);
      return !isWriter(own) && (isKnown || own.unsure.length === 0);
    };
  };
}

function isWriter({ edited, run }: TurnLines): boolean {
  return edited.length > 0 || run.length > 0;
}

/** Reads what a turn did to a file until some time, each turn once for all files. */
function workReader(sql: Sql) {
  const readers = new Map<string, ReturnType<typeof turnReader>>();
  return (turn: RecordedTurn, file: WorktreeFileChange, until: number): TurnLines => {
    const read = readers.get(turn.event_id) ?? turnReader(sql, turn);
    readers.set(turn.event_id, read);
    const path = relativePath(file.path, turn.root) ?? file.path;
    const lines = changedLines(file);
    return read({
      linesOf: new Map([[path, lines]]),
      fileOf: new Map([[path, { whole: lines, blob: newContent(file) }]]),
      authoredAt: until,
      committedAt: until,
    });
  };
}

interface Edit {
  at: number;
  isOwn: boolean;
}

/** By path, all edits that agents told of while these turns ran. */
function editsDuring(
  sql: Sql,
  sessionId: string,
  turns: readonly TreeRecord[],
): ReadonlyMap<string, Edit[]> {
  const from = turns.map(({ started_at }) => started_at).sort()[0] ?? "";
  const to = turns.at(-1)?.ended_at ?? "";
  const calls = sql.all<{ path: string; called_at: string; is_own: number }>`
    SELECT value AS path, called_at,
      ${sessionId} IN (edit_calls.session_id, ifnull(root_id, '')) AS is_own
    FROM edited_paths JOIN edit_calls USING (session_id, paths)
      JOIN session_rows ON session_rows.session_id = edit_calls.session_id,
      json_each(edit_calls.paths)
    WHERE first_at <= ${to} AND last_at >= ${from} AND called_at <= ${to} AND failed = 0`;
  const edits = calls.map(({ path, called_at, is_own }) => {
    return { path, at: Date.parse(called_at), isOwn: is_own === 1 };
  });
  return Map.groupBy(edits, ({ path }) => path);
}

type Writing = RecordedTurn & { path: string; mark: string };

/** By path, other sessions' turns that saw a file change meanwhile, and their commits until then. */
function writingsBeside(
  sql: Sql,
  turn: RecordedTurn,
  files: readonly WorktreeFileChange[],
): ReadonlyMap<string, Writing[]> {
  const paths = files.map(({ path }) => relativePath(path, turn.root) ?? path);
  const writings = sql.all<Writing>`
    SELECT * FROM written_files
    WHERE path IN (SELECT value FROM json_each(${JSON.stringify(paths)}))
      AND began_at < ${turn.ended_at} AND session_id NOT IN ${withSubagents(turn)}
      AND (mark <> ${OF_TURN} OR (root = ${turn.root} AND ended_at > ${turn.began_at}))`;
  return Map.groupBy(writings, ({ path }) => path);
}
