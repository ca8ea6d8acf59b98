import type { FileChange } from "@quillmere/schema/file-changes.ts";
import type {
  CommitChanges,
  FileSummary,
  SessionChangesAnswer,
} from "@quillmere/schema/procedures/session-changes.ts";
import { createContext, useContext } from "react";

/** "net": each file before the session against the file now. "turns": what each turn changed. */
export type ChangesView = "net" | "turns";

/** A changed file as a backend tells it: older ones leave some tallies out. */
export type ReportedFile = WithOptional<
  FileSummary,
  "binaryEdits" | "unknownEdits" | "failedEdits" | "pendingEdits"
>;

export interface ReportedCommit extends Omit<CommitChanges, "files"> {
  files: readonly ReportedFile[];
}

/** What a session changed. Older backends answer with less. */
export interface ChangesAnswer
  extends WithOptional<
    Omit<SessionChangesAnswer, "agent" | "files" | "commits">,
    | "view"
    | "gitRecords"
    | "netGaps"
    | "added"
    | "removed"
    | "unknownEdits"
    | "binaryEdits"
    | "lineCounts"
    | "readsRepository"
  > {
  agent?: string | null;
  files: readonly ReportedFile[];
  commits?: readonly ReportedCommit[];
}

type WithOptional<Whole, Field extends keyof Whole> = Omit<Whole, Field> &
  Partial<Pick<Whole, Field>>;

interface FileOfSession {
  sessionId: string;
  /** As the answer gave it. */
  path: string;
  view?: ChangesView;
  /** The sha of one of the session's commits, for the file in that commit. */
  commit?: string;
}

/** How the views of a session's changes read them. */
export interface ChangesClient {
  changes(session: { sessionId: string; view: ChangesView }): Promise<ChangesAnswer>;
  /** One file, with as many of its edits as fit in an answer. */
  fileChanges(file: FileOfSession): Promise<{ file: ReportedFile | null }>;
  /** An edit that was too large to record, with its two sides from the repository itself. */
  fileFromRepository(
    edit: FileOfSession & { toolUseId: string },
  ): Promise<{ ok: boolean; change?: FileChange }>;
}

const ChangesClientContext = createContext<ChangesClient | null>(null);

export const ChangesClientProvider = ChangesClientContext.Provider;

export function useChangesClient(): ChangesClient {
  const client = useContext(ChangesClientContext);
  if (!client) throw new Error("SessionChanges needs a ChangesClientProvider");
  return client;
}
