import { needsYouSessions } from "@quillmere/ui/sessions/needs-you.ts";
import { useAsks } from "./asks.ts";
import { useSessions } from "./sessions.ts";

/** How many things wait for the reader, wherever they are listed. */
export function useNeedsYouCount(): number {
  const { asks } = useAsks();
  return needsYouSessions(useSessions().sessions).length + asks.length;
}
