import { harnessOf } from "@quillmere/schema/agent-stamp.ts";
import type { SessionRow } from "@quillmere/schema/procedures/session-records.ts";
import type { DesktopApi } from "../lib/procedures.ts";

const PAGE = 200;
const MAX_PAGES = 5;
/** Conversations that were imported are no work on an issue. */
const CHATS = new Set(["claude-ai", "chatgpt"]);

/** The newest sessions that work on issues. */
export async function attachedSessions(api: Pick<DesktopApi, "query">): Promise<SessionRow[]> {
  const sessions: SessionRow[] = [];
  let cursor: string | null = null;
  for (let page = 0; page < MAX_PAGES; page += 1) {
    const answer: { sessions: SessionRow[]; nextCursor: string | null } = await api.query(
      "sessions.list",
      { attached: true, limit: PAGE, ...(cursor && { cursor }) },
    );
    sessions.push(...answer.sessions);
    cursor = answer.nextCursor;
    if (!cursor) break;
  }
  return sessions.filter(isOwnWork);
}

export const isOwnWork = ({ attributes }: SessionRow): boolean =>
  !CHATS.has(harnessOf(attributes.agent)?.toLowerCase() ?? "");
