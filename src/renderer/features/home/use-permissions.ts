import type { AttentionPermission } from "@quillmere/schema/attention.ts";
import { useEffect, useEffectEvent, useLayoutEffect, useState, useSyncExternalStore } from "react";
import { useSessions, useSharedSessionsController } from "../../sessions/sessions.ts";
import { useWaitingPermissions } from "../../sessions/waiting-permissions.ts";

/**
 * What the sessions ask. It shows once the sessions say so too: a row that waits no longer never stands
 * there without its question. Where the two differ, the one that is behind is read anew.
 */
export function usePermissions(): ReadonlyMap<string, AttentionPermission> {
  const source = useWaitingPermissions();
  const asked = useSyncExternalStore(source.subscribe, source.getSnapshot);
  const [permissions, setPermissions] = useState(asked);
  const { refresh } = useSharedSessionsController();
  const { sessions, status } = useSessions();
  const waiting = new Map(
    sessions.flatMap(({ id, needsInput, waitingOn }) => (needsInput ? [[id, waitingOn]] : [])),
  );
  const isNews = () => [...asked.keys()].some((id) => !waiting.has(id));

  const areSessionsBehind = useEffectEvent(
    () => isNews() || [...permissions.keys()].some((id) => !asked.has(id) && waiting.has(id)),
  );
  const isLoading = status === "loading";
  // Before the page is painted: a row would grow by its question.
  useLayoutEffect(() => {
    if (isLoading) return;
    if (!areSessionsBehind()) return setPermissions(asked);
    let isWanted = true;
    void refresh().then(() => {
      if (isWanted) setPermissions(asked);
    });
    return () => {
      isWanted = false;
    };
  }, [asked, isLoading, refresh]);

  const isQueueBehind = useEffectEvent(
    () => isNews() || [...waiting].some(([id, on]) => on !== "turn" && !asked.has(id)),
  );
  const waitingIds = [...waiting.keys()].join();
  useEffect(() => {
    if (!isLoading && isQueueBehind()) void source.catchUp();
  }, [source, waitingIds, isLoading]);
  return permissions;
}
