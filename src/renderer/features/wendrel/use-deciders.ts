import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import type { WendrelConversation } from "@quillmere/ui/wendrel/conversation.ts";
import { useCallback, useMemo, useSyncExternalStore } from "react";
import type { DesktopApi } from "../../lib/procedures.ts";

/** The names of whoever decided about the proposals of a conversation. */
export function useDeciders(
  api: DesktopApi,
  { subscribe, getSnapshot }: WendrelConversation,
): (principalId: string) => string | undefined {
  const { decisions } = useSyncExternalStore(subscribe, getSnapshot);
  const ids = useMemo(
    () => [...new Set([...decisions.values()].flatMap(({ by }) => by ?? []))],
    [decisions],
  );
  const { data: names } = useScreenData(
    ids.length > 0 ? () => api.query("terminal.names", { ids }) : undefined,
    `names:${ids}`,
  );
  return useCallback((principalId) => names?.[principalId], [names]);
}
