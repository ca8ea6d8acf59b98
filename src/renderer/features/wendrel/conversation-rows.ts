import type { SessionRow } from "@quillmere/schema/procedures/session-records.ts";
import type { PastConversation } from "@quillmere/ui/wendrel/history.tsx";

const AGENT = "wendrel";
const TITLE_START = "Wendrel: ";

/** Each conversation with the assistant is a session. */
export const pastConversations = (sessions: readonly SessionRow[]): PastConversation[] =>
  sessions
    .filter(({ attributes }) => attributes.agent === AGENT)
    .map(({ sessionId, displayTitle, attributes, lastEventAt, startedAt }) => {
      const title = displayTitle || String(attributes.title ?? "");
      const question = title.startsWith(TITLE_START) ? title.slice(TITLE_START.length) : title;
      return {
        sessionId,
        title: question.trim() || "Conversation",
        at: lastEventAt ?? startedAt,
      };
    });
