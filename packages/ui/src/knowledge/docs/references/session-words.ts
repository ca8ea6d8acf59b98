import { sessionRefText } from "@quillmere/doc-text/doc-refs.ts";
import type { RefSession } from "@quillmere/schema/procedures/docs.ts";
import { isLive } from "../../../format/time.tsx";

export const NOT_SHARED = "This session doesn't exist or isn't shared with you.";

/** What stands for a session that no lookup found, or none has answered for yet. */
export const unknownSession = (sessionId: string, looked: ReadonlySet<string>): string =>
  looked.has(sessionRefText(sessionId)) ? "Session not available" : "Session";

/** Whether an agent works in it now. */
export const isSessionLive = ({ endedAt, lastEventAt }: RefSession, now: number): boolean =>
  !endedAt && isLive(lastEventAt, now);
