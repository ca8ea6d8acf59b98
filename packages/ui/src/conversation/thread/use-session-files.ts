import type { FileSummary } from "@quillmere/schema/procedures/session-changes.ts";
import { useEffect, useState } from "react";
import type { ConversationViewModel } from "../fold/view.ts";

const NO_FILES: readonly FileSummary[] = [];

/** What a thread that is read in parts knows of its files. */
export interface FilesReading {
  hasOlder?: boolean;
  /** The files of the whole session, also of history that is not read. */
  loadSessionFiles?: () => Promise<readonly FileSummary[]>;
}

interface SessionFilesOptions extends FilesReading {
  sessionId: string;
  view: ConversationViewModel;
  /** They are read only for who shows them. */
  isWanted: boolean;
}

/** The files of a whole session. While older history is unread, its thread alone knows too little. */
export function useSessionFiles(options: SessionFilesOptions): readonly FileSummary[] {
  const { sessionId, view, isWanted, hasOlder, loadSessionFiles } = options;
  const [loaded, setLoaded] = useState<{ sessionId: string; files: readonly FileSummary[] }>();
  const isPartial = Boolean(hasOlder && loadSessionFiles);
  const isRead = isPartial && isWanted;
  useEffect(() => {
    if (!isRead) return;
    let isShown = true;
    loadSessionFiles?.().then(
      (files) => isShown && setLoaded({ sessionId, files }),
      () => {},
    );
    return () => {
      isShown = false;
    };
  }, [sessionId, isRead]);
  if (!isPartial) return view.files;
  return loaded?.sessionId === sessionId ? loaded.files : NO_FILES;
}
