import { withSessionPaths } from "@quillmere/changes/session-paths.ts";
import { worktreeFileChanges } from "@quillmere/changes/worktree-changes.ts";
import type { FilesChangedPayload } from "@quillmere/schema/events/capture.ts";
import type { FileChange } from "@quillmere/schema/file-changes.ts";
import { changesOfCall, editCalls } from "../read-models/edits.ts";
import type { FoldedSession } from "../read-models/folded-session.ts";
import { foldersOf } from "../read-models/run-facts.ts";
import { type TreeRecord, treeRecordsOf } from "../read-models/tree-records.ts";
import { eventAt } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import { netChanges } from "./net-changes.ts";
import { type OthersWork, othersWork } from "./others-work.ts";

export interface SessionChanges {
  /** Oldest first. */
  changes: FileChange[];
  /** Files that changed beside these, which git's records only count. */
  unlistedFiles: number;
  /** Turns that git recorded, and turns with edits that it did not. */
  gitRecords: number;
  netGaps: number;
}

/**
 * What a session changed. Git's records of its turns tell it whatever changed the files; without
 * any, the edits that the agent reported do.
 */
export function sessionChanges(
  sql: Sql,
  sessionId: string,
  state: FoldedSession,
  view: "net" | "turns",
): SessionChanges {
  const turns = treeRecordsOf(sql, sessionId).filter(({ span }) => span === "turn");
  const calls = editCalls(sql, sessionId);
  const agent = state.created?.agent;
  if (turns.length === 0) {
    const reported = calls.flatMap((call) => changesOfCall(sql, call));
    const folders = foldersOf(sql, state);
    const changes = reported.map((change) => withSessionPaths(change, folders));
    return { changes, unlistedFiles: 0, gitRecords: 0, netGaps: 0 };
  }
  const othersIn = othersWork(sql, sessionId, turns);
  const records = turns.flatMap((turn) => recordedChanges(sql, turn, agent, othersIn) ?? []);
  const recorded = records.flatMap(({ changes }) => changes);
  return {
    changes: view === "net" ? netChanges(recorded) : recorded,
    // Two turns may have changed the same ones.
    unlistedFiles: Math.max(0, ...records.map(({ omittedFiles }) => omittedFiles)),
    gitRecords: turns.length,
    netGaps: gapsBetween(
      turns,
      calls.map(({ called_at }) => called_at),
    ),
  };
}

interface RecordedChanges {
  changes: FileChange[];
  /** Files that the record only counts. */
  omittedFiles: number;
  commit?: FilesChangedPayload["commit"];
}

/** What git saw change in one turn or commit, without what others did meanwhile. */
export function recordedChanges(
  sql: Sql,
  record: TreeRecord,
  agent: string | undefined,
  othersIn?: OthersWork,
): RecordedChanges | undefined {
  const event = eventAt(sql, record.arrival);
  if (event?.type !== "quillmere.session.files_changed") return undefined;
  const { id, payload } = event;
  const { files, omittedFiles = 0, commit } = payload;
  const isOthers = othersIn?.(id, payload);
  const changes = worktreeFileChanges({ ...payload, eventId: id }, agent);
  const own = changes.filter((_change, place) => {
    const file = files[place];
    return !file || !isOthers?.(file);
  });
  return {
    changes: own.map((change) => withSessionPaths(change, record.root)),
    omittedFiles,
    commit,
  };
}

/** Edits outside of every record, counted once for each stretch between two records. */
function gapsBetween(turns: readonly TreeRecord[], editedAt: readonly string[]): number {
  const missed = editedAt.filter(
    (at) => !turns.some(({ started_at, ended_at }) => started_at <= at && at <= ended_at),
  );
  return new Set(missed.map((at) => turns.filter(({ ended_at }) => ended_at < at).length)).size;
}
