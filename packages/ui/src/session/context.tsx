import type { SessionFolders } from "@quillmere/changes/session-paths.ts";
import { createContext, useContext } from "react";
import type { LinkedSession } from "../links/hrefs.ts";

/** The folder that the session on screen ran in; null when it never said, and paths read as reported. */
export const SessionRootContext = createContext<string | null>(null);

export const useSessionRoot = () => useContext(SessionRootContext);

/** All folders that it worked in, when there is more than that one. */
export const SessionFoldersContext = createContext<SessionFolders>(null);

export function useSessionFolders(): SessionFolders {
  const root = useSessionRoot();
  return useContext(SessionFoldersContext) ?? root;
}

/** How this app opens another session. */
export interface SessionLink {
  href: string;
  /** In place of following the link. */
  onOpen?: () => void;
}

/** A session named in a thread: one of the two ids is always known. */
export type NamedSession = Partial<LinkedSession>;

export const SessionLinkContext = createContext<(session: NamedSession) => SessionLink>(
  ({ entityId, sessionId }) => ({ href: `/sessions/${entityId || sessionId}` }),
);

export function useSessionLink(session: NamedSession): SessionLink {
  return useContext(SessionLinkContext)(session);
}
