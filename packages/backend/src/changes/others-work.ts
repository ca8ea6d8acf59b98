import { changedLines, markedFile } from "@quillmere/computer/git/file-marks.ts";
import type { FilesChangedPayload } from "@quillmere/schema/events/capture.ts";
import type { WorktreeFileChange } from "@quillmere/schema/file-changes.ts";
import { relativePath } from "@quillmere/schema/paths.ts";
import type { TreeRecord } from "../read-models/tree-records.ts";
import { OF_TURN } from "../read-models/written-files.ts";
import type { Sql } from "../store/sql.ts";
import { firstCallAt, type RecordedTurn, withSubagents } from "./turn.ts";
import { type Command, commandsIn, possibleCalls } from "./turn-commands.ts";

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
  const commandsOf = commandReader(sql);
  return (eventId, { root, startedAt, endedAt, files }) => {
    const times = { began_at: Date.parse(startedAt), ended_at: Date.parse(endedAt) };
    const turn = { session_id: sessionId, event_id: eventId, root, ...times };
    const writings = writingsBeside(sql, turn, files);
    /** Commands of a turn that may have written the file when it last changed. */
    const ranIn = (one: RecordedTurn, file: WorktreeFileChange) =>
      possibleCalls(commandsOf(one), file, turn.ended_at).filter(({ text }) => text !== undefined);
    return (file) => {
      const edited = (edits.get(file.path) ?? []).filter(({ at, isOwn }) => {
        return (isOwn ? firstCallAt(turn) : turn.began_at) <= at && at <= turn.ended_at;
      });
      const others = writings.get(relativePath(file.path, root) ?? file.path) ?? [];
      if (edited.length + others.length === 0 || edited.some(({ isOwn }) => isOwn)) return false;
      const own = ranIn(turn, file);
      // An edit tells more than a command that ran meanwhile.
      if (edited.length > 0) return !own.some((command) => hasWritten(command, file, root));
      if (own.length > 0) return false;
      const { marks } = markedFile(file, root);
      return others.some((other) =>
        other.mark === OF_TURN ? ranIn(other, file).length > 0 : marks.includes(other.mark),
      );
    };
  };
}

function hasWritten({ linesOf }: Command, file: WorktreeFileChange, root: string): boolean {
  return linesOf({ ...file, root, starts: [root] }, changedLines(file)).length > 0;
}

/** Reads the commands of each turn once. */
function commandReader(sql: Sql): (turn: RecordedTurn) => readonly Command[] {
  const read = new Map<string, readonly Command[]>();
  return (turn) => {
    const commands = read.get(turn.event_id) ?? commandsIn(sql, turn);
    read.set(turn.event_id, commands);
    return commands;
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
    FROM edit_calls JOIN session_rows USING (session_id), json_each(paths)
    WHERE session_id IN (
        SELECT session_id FROM edited_paths WHERE first_at <= ${to} AND last_at >= ${from})
      AND called_at <= ${to} AND failed = 0`;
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
