import { needsYouSessions } from "@quillmere/ui/sessions/needs-you.ts";
import { useSessions } from "./sessions.ts";

/** How many things wait for the reader, wherever they are listed. */
export function useNeedsYouCount(): number {
  return needsYouSessions(useSessions().sessions).length;
}
