import {
  type ActivityView,
  applyActivityFrame,
  EMPTY_ACTIVITY,
  parseActivityFrame,
} from "@quillmere/schema/activity.ts";
import { useEffect, useState } from "react";
import type { Bridge } from "../../../shared/bridge.ts";
import { followChannel, type LiveChannel } from "../../lib/live-channel.ts";
import type { DesktopApi } from "../../lib/procedures.ts";

interface ActivitySource extends Pick<LiveChannel, "api" | "stream"> {
  sessionId: string;
}

/** Follows what an agent does at this moment, until the function that it answers is called. */
export function connectActivity(
  { api, stream, sessionId }: ActivitySource,
  onView: (view: ActivityView) => void,
): () => void {
  let view = EMPTY_ACTIVITY;
  const show = (next: ActivityView) => {
    view = next;
    onView(view);
  };
  return followChannel(
    { api, stream, channel: `session:${sessionId}`, event: "activity" },
    {
      hear: (data) => {
        const frame = parseActivityFrame(data);
        if (frame) show(applyActivityFrame(view, frame));
      },
      lost: () => show(EMPTY_ACTIVITY),
    },
  );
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
