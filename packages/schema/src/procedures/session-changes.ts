import type { FileChange, FileChangeFidelity, FileChangeKind } from "../file-changes.ts";

/** Everything a session did to one file. `path` is the file's identity, as it was reported. */
export interface FileSummary {
  path: string;
  previousPath?: string;
  /** Of the latest edit. */
  kind: FileChangeKind;
  /** The worst of its edits. */
  fidelity: FileChangeFidelity;
  added: number;
  removed: number;
  edits: number;
  truncatedEdits: number;
  binaryEdits: number;
  unknownEdits: number;
  failedEdits: number;
  pendingEdits: number;
  /** May be fewer than `edits`. */
  changes: FileChange[];
}

export interface CommitChanges {
  sha: string;
  subject?: string;
  totalFiles: number;
  files: FileSummary[];
  omittedFiles: number;
}

export interface SessionChangesAnswer {
  agent: string | null;
  /** Whether this agent's captures record file edits at all. */
  harnessReportsEdits: boolean;
  files: FileSummary[];
  totalFiles: number;
  omittedFiles: number;
  /** Edits whose contents are missing from `files`. */
  omittedEdits: number;
  truncatedEdits: number;
  failedEdits: number;
  pendingEdits: number;
  unknownEdits: number;
  binaryEdits: number;
  added: number;
  removed: number;
  /** An unknown count is never 0. */
  lineCounts: "known" | "partial" | "unknown";
  view: "net" | "turns";
  /** Turns that git recorded. With 0, both views show what the agent reported. */
  gitRecords: number;
  /** Turns that git did not record. */
  netGaps: number;
  commits: CommitChanges[];
  readsRepository: boolean;
}
