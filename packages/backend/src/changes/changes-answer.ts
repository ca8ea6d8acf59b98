import { accumulate, hasChanged, sessionLineTotals } from "@quillmere/changes/file-summaries.ts";
import { harnessReportsEdits } from "@quillmere/changes/tool-names.ts";
import type { FileChange } from "@quillmere/schema/file-changes.ts";
import type {
  CommitChanges,
  FileSummary,
  SessionChangesAnswer,
} from "@quillmere/schema/procedures/session-changes.ts";
import type { ReadContext } from "../read-context.ts";
import type { FoldedSession } from "../read-models/folded-session.ts";
import { openSession } from "../read-models/session-lookup.ts";
import { treeRecordsOf } from "../read-models/tree-records.ts";
import type { Sql } from "../store/sql.ts";
import { recordedChanges, sessionChanges } from "./session-changes.ts";

/** Bytes of contents that one answer carries, for all files and for a single one. */
const ANSWER_BUDGET = 1_500_000;
const FILE_BUDGET = 4_000_000;
/** What a file takes beside its path and contents. */
const FILE_SIZE = 250;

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
  const listed = listedFiles(all, found.unlistedFiles, { budget: ANSWER_BUDGET, view });
  const sum = (field: "truncatedEdits" | "pendingEdits" | "binaryEdits") =>
    all.reduce((total, file) => total + file[field], 0);
  const totals = sessionLineTotals(all);
  const carried = listed.files.reduce((count, { changes }) => count + changes.length, 0);
  return {
    agent,
    harnessReportsEdits: harnessReportsEdits(agent),
    ...listed,
    omittedEdits: totals.edits - carried,
    truncatedEdits: sum("truncatedEdits"),
    failedEdits: totals.failedEdits,
    pendingEdits: sum("pendingEdits"),
    unknownEdits: totals.unknownEdits + found.unlistedFiles,
    binaryEdits: sum("binaryEdits"),
    added: totals.added,
    removed: totals.removed,
    lineCounts: found.unlistedFiles > 0 && totals.state === "known" ? "partial" : totals.state,
    view: view ?? "net",
    gitRecords: found.gitRecords,
    netGaps: found.netGaps,
    commits: commitsOf(sql, sessionId, state, view),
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
        .flatMap((record) => recordedChanges(sql, record, state.created?.agent)?.changes ?? [])
    : sessionChanges(sql, sessionId, state, view).changes;
  const ofFile = accumulate(changes).filter((file) => file.path === path);
  return { file: withinBudget(ofFile, FILE_BUDGET)[0] ?? null };
}

function commitsOf(
  sql: Sql,
  sessionId: string,
  state: FoldedSession,
  view: View | undefined,
): CommitChanges[] {
  const records = treeRecordsOf(sql, sessionId).filter(({ span }) => span === "commit");
  return records.flatMap((record) => {
    const found = recordedChanges(sql, record, state.created?.agent);
    if (!found?.commit) return [];
    const { changes, omittedFiles, commit } = found;
    const budget = ANSWER_BUDGET / records.length;
    return {
      sha: commit.sha,
      subject: commit.subject,
      ...listedFiles(accumulate(changes), omittedFiles, { budget, view }),
    };
  });
}

/** As many files as fit, then as much of their contents; without a view no contents at all. */
function listedFiles(
  all: readonly FileSummary[],
  unlistedFiles: number,
  { budget, view }: { budget: number; view: View | undefined },
): Pick<SessionChangesAnswer, "files" | "totalFiles" | "omittedFiles"> {
  let left = budget;
  const listed = all.filter(({ path }) => {
    left -= FILE_SIZE + path.length;
    return left >= 0;
  });
  return {
    files: withinBudget(listed, view ? Math.max(left, 0) : 0),
    totalFiles: all.filter(hasChanged).length + unlistedFiles,
    omittedFiles: all.length + unlistedFiles - listed.length,
  };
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
