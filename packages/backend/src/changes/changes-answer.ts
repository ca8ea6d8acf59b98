import { accumulate, sessionLineTotals } from "@quillmere/changes/file-summaries.ts";
import { harnessReportsEdits } from "@quillmere/changes/tool-names.ts";
import type { FileChange } from "@quillmere/schema/file-changes.ts";
import type {
  CommitChanges,
  FileSummary,
  SessionChangesAnswer,
} from "@quillmere/schema/procedures/session-changes.ts";
import type { ReadContext } from "../context.ts";
import { openSession } from "../read-models/session-lookup.ts";
import type { SessionState } from "../read-models/session-state.ts";
import { treeRecordsOf } from "../read-models/tree-records.ts";
import { eventAt } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import { recordedChanges, sessionChanges } from "./session-changes.ts";

/** Bytes of contents that one answer carries, for all files and for a single one. */
const ANSWER_BUDGET = 1_500_000;
const FILE_BUDGET = 4_000_000;

type View = "net" | "turns";

/** All that a session changed. Without a view only the counts: the page's digest reads no more. */
export function changesAnswer(
  context: ReadContext,
  { sessionId, view }: { sessionId: string; view?: View },
): SessionChangesAnswer {
  const { sql, workspace } = context;
  const state = openSession(context, sessionId);
  const agent = state.created?.agent ?? null;
  const found = sessionChanges(sql, sessionId, state, view ?? "net");
  const all = accumulate(found.changes);
  const files = withinBudget(all, view ? ANSWER_BUDGET : 0);
  const sum = (field: "truncatedEdits" | "pendingEdits" | "binaryEdits") =>
    all.reduce((total, file) => total + file[field], 0);
  const totals = sessionLineTotals(all);
  const carried = files.reduce((count, { changes }) => count + changes.length, 0);
  return {
    agent,
    harnessReportsEdits: harnessReportsEdits(agent),
    files,
    totalFiles: all.length,
    omittedFiles: 0,
    omittedEdits: totals.edits - carried,
    truncatedEdits: sum("truncatedEdits"),
    failedEdits: totals.failedEdits,
    pendingEdits: sum("pendingEdits"),
    unknownEdits: totals.unknownEdits,
    binaryEdits: sum("binaryEdits"),
    added: totals.added,
    removed: totals.removed,
    lineCounts: totals.state,
    view: view ?? "net",
    gitRecords: found.gitRecords,
    netGaps: found.netGaps,
    commits: commitsOf(sql, sessionId, state, view ? ANSWER_BUDGET : 0),
    readsRepository: workspace.side === "local",
  };
}

interface FileOfSession {
  sessionId: string;
  path: string;
  view?: View;
  commit?: string;
}

/** One file with as many of its edits as fit. */
export function fileChanges(
  context: ReadContext,
  { sessionId, path, view = "net", commit }: FileOfSession,
): { file: FileSummary | null } {
  const { sql } = context;
  const state = openSession(context, sessionId);
  const changes = commit
    ? treeRecordsOf(sql, sessionId)
        .filter(({ commit_sha }) => commit_sha === commit)
        .flatMap((record) => recordedChanges(sql, record, state.created?.agent))
    : sessionChanges(sql, sessionId, state, view).changes;
  const ofFile = accumulate(changes).filter((file) => file.path === path);
  return { file: withinBudget(ofFile, FILE_BUDGET)[0] ?? null };
}

function commitsOf(
  sql: Sql,
  sessionId: string,
  state: SessionState,
  budget: number,
): CommitChanges[] {
  const records = treeRecordsOf(sql, sessionId).filter(({ span }) => span === "commit");
  return records.flatMap((record) => {
    const event = eventAt(sql, record.arrival);
    if (event?.type !== "quillmere.session.files_changed" || !event.payload.commit) return [];
    const { commit, files: listed, omittedFiles = 0 } = event.payload;
    const files = accumulate(recordedChanges(sql, record, state.created?.agent));
    return {
      sha: commit.sha,
      subject: commit.subject,
      totalFiles: listed.length + omittedFiles,
      files: withinBudget(files, budget / records.length),
      omittedFiles,
    };
  });
}

/** Takes contents away, the last ones first, until the rest fits. Counts stay. */
function withinBudget(files: readonly FileSummary[], budget: number): FileSummary[] {
  let left = budget;
  return files.map((file) => {
    const changes = file.changes.filter((change) => {
      left -= sizeOf(change);
      return left >= 0;
    });
    return { ...file, changes };
  });
}

function sizeOf({ old = "", new: fresh = "", patch = [], resultContent = "" }: FileChange): number {
  const patched = patch.reduce((size, { lines }) => size + lines.join("\n").length, 0);
  return 200 + old.length + fresh.length + patched + resultContent.length;
}
