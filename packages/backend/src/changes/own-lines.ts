import { alsoChangedBy, signedLines, unformatted } from "@quillmere/api-client/git/file-marks.ts";
import { sessionPath } from "@quillmere/changes/session-paths.ts";
import type { FileChange, WorktreeFileChange } from "@quillmere/schema/file-changes.ts";
import { relativePath } from "@quillmere/schema/paths.ts";
import { changesOfCall, type EditCall } from "../read-models/edits.ts";
import { foldersOf } from "../read-models/run-facts.ts";
import { sessionState } from "../read-models/session-rows.ts";
import { eventWithId } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import { firstCallAt, type RecordedTurn, withSubagents } from "./turn.ts";
import { commandsIn, hasRunFor } from "./turn-commands.ts";

/** A rewritten commit keeps the time at which its change was written. */
interface CommitTimes {
  authoredAt: number;
  committedAt: number;
}

export interface LinesOfFile {
  /** Below the top of its worktree. */
  path: string;
  lines: readonly string[];
}

export type LinesByPath = ReadonlyMap<string, readonly string[]>;

/** A file that changed in a turn, with those lines of a commit to which the same happened. */
export interface ChangedFile extends LinesOfFile {
  file: WorktreeFileChange;
}

/** What a turn may have brought into a commit, whoever wrote it: others work in the same folder. */
export function changedInTurn(sql: Sql, turn: RecordedTurn, linesOf: LinesByPath): ChangedFile[] {
  const event = eventWithId(sql, turn.event_id);
  const files = event?.type === "quillmere.session.files_changed" ? event.payload.files : [];
  return files.flatMap((file) => {
    const path = relativePath(file.path, turn.root) ?? file.path;
    const wanted = linesOf.get(path) ?? [];
    const lines = hasText(file) ? alsoChangedBy(file, wanted) : wanted;
    return lines.length > 0 ? [{ file, path, lines }] : [];
  });
}

/** Those of the lines that the session's own edits brought. */
export function editedLines(
  sql: Sql,
  turn: RecordedTurn,
  changed: readonly ChangedFile[],
  { committedAt }: CommitTimes,
): LinesOfFile[] {
  const edits = editsIn(sql, turn).filter(({ at }) => at < committedAt);
  return changed.flatMap(({ file, path, lines }) => {
    // An edit is known by its lines, unless it made the file or these were too many to keep.
    const isKnownByFile = file.status === "added" || !hasText(file);
    const telling = lines.filter((line) => line !== "" || isKnownByFile);
    const own = edits
      .filter((edit) => edit.path === path)
      .flatMap(({ change }) => linesOfEdit(change, file, telling));
    return own.length > 0 ? { path, lines: own } : [];
  });
}

/** Those that came while a command of the session ran, which may have written them. */
export function linesOfCommands(
  sql: Sql,
  turn: RecordedTurn,
  changed: readonly ChangedFile[],
  { authoredAt, committedAt }: CommitTimes,
): LinesOfFile[] {
  // What was written before the turn came into the folder by git.
  const commands = turn.began_at < authoredAt ? commandsIn(sql, turn) : [];
  return changed.filter(({ file }) =>
    commands.some((command) => hasRunFor(file, command, committedAt)),
  );
}

function hasText(file: WorktreeFileChange): boolean {
  return file.old !== undefined || file.new !== undefined;
}

interface Edit {
  path: string;
  at: number;
  change: FileChange;
}

function editsIn(sql: Sql, turn: RecordedTurn): Edit[] {
  const state = sessionState(sql, turn.session_id);
  const folders = [turn.root, ...(state ? foldersOf(sql, state) : [])];
  const from = new Date(firstCallAt(turn)).toISOString();
  const to = new Date(turn.ended_at).toISOString();
  const calls = sql.all<EditCall>`
    SELECT * FROM edit_calls WHERE session_id IN ${withSubagents(turn)} AND failed = 0
      AND called_at BETWEEN ${from} AND ${to}`;
  return calls.flatMap((call) =>
    changesOfCall(sql, call).map((change) => ({
      path: sessionPath(change.path, folders),
      at: Date.parse(call.called_at),
      change,
    })),
  );
}

function linesOfEdit(
  { kind, patch, old = "", new: fresh }: FileChange,
  file: WorktreeFileChange,
  lines: readonly string[],
): readonly string[] {
  if (patch) {
    const changed = signedLines(patch).map((line) => line.slice(1));
    const text = unformatted(changed.join("\n"));
    return lines.filter((line) => text.includes(line.trim()));
  }
  // It was too long to keep.
  if (fresh === undefined) return lines;
  if (kind !== "modified") return alsoChangedBy({ old: file.old, new: fresh }, lines);
  // Some agents tell only the piece of a line that they changed.
  const pieces = [old, fresh].map(unformatted).filter((piece) => piece !== "");
  return lines.filter((line) =>
    pieces.some((piece) => piece.includes(line.trim()) || line.includes(piece)),
  );
}
