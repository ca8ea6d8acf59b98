import {
  type ActivityView,
  applyActivityFrame,
  EMPTY_ACTIVITY,
  parseActivityFrame,
} from "@quillmere/schema/activity.ts";
import { useEffect, useState } from "react";
import type { Bridge } from "../../../shared/bridge.ts";
import type { DesktopApi } from "../../lib/procedures.ts";

const ACTIVITY_RECONNECT_MS = 2_000;

interface ActivitySource {
  api: Pick<DesktopApi, "mutate">;
  stream: Bridge["api"]["stream"];
  sessionId: string;
  reconnectMs?: number;
}

/** Follows what an agent does at this moment. Answers what ends it; until then it comes back by itself. */
export function connectActivity(
  { api, stream, sessionId, reconnectMs = ACTIVITY_RECONNECT_MS }: ActivitySource,
  onView: (view: ActivityView) => void,
): () => void {
  let isStopped = false;
  let stop: (() => void) | undefined;
  let retry: ReturnType<typeof setTimeout> | undefined;
  let view = EMPTY_ACTIVITY;

  const startOver = () => {
    stop = undefined;
    if (isStopped) return;
    view = EMPTY_ACTIVITY;
    onView(view);
    retry = setTimeout(() => void open(), reconnectMs);
  };
  const open = async () => {
    try {
      const { ticket } = await api.mutate("realtime.ticket", { channel: `session:${sessionId}` });
      if (isStopped) return;
      stop = stream("/realtime/stream", { ticket }, (frame) => {
        if (frame.kind !== "data") startOver();
        else take(frame.value);
      });
    } catch {
      startOver();
    }
  };
  const take = (value: unknown) => {
    const frame = activityFrameOf(value);
    if (!frame || isStopped) return;
    view = applyActivityFrame(view, frame);
    onView(view);
  };

  void open();
  return () => {
    isStopped = true;
    clearTimeout(retry);
    stop?.();
  };
}

function activityFrameOf(value: unknown) {
  if (typeof value !== "object" || value === null) return null;
  const isActivity = "event" in value && value.event === "activity";
  const data = "data" in value ? value.data : undefined;
  return isActivity && typeof data === "string" ? parseActivityFrame(data) : null;
}

/** Empty until something is known, and again as soon as the session is another one. */
export function useSessionActivity(
  api: DesktopApi,
  stream: Bridge["api"]["stream"],
  sessionId: string | undefined,
): ActivityView {
  const [heard, setHeard] = useState<{ sessionId: string; view: ActivityView }>();
  useEffect(() => {
    if (!sessionId) return;
    return connectActivity({ api, stream, sessionId }, (view) => setHeard({ sessionId, view }));
  }, [api, stream, sessionId]);
  return heard && heard.sessionId === sessionId ? heard.view : EMPTY_ACTIVITY;
}
