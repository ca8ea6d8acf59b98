import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { newestFirst } from "@quillmere/ui/sessions/session-order.ts";
import {
  movedAt,
  type SidebarSession,
  wasTakenUp,
} from "@quillmere/ui/sessions/sidebar-session.ts";
import { useState } from "react";
import {
  clearFirstRunOutcome,
  type FirstRunOutcome,
  readFirstRunOutcome,
} from "../../lib/first-run-outcome.ts";
import { useSessions, useSharedSessionsController } from "../../sessions/sessions.ts";

const POLL_MS = 2_000;

export interface FirstSessionState {
  outcome: FirstRunOutcome;
  session?: SidebarSession;
  dismiss: () => void;
}

/** After setting up, until it is dismissed: whether the first session is here. It is looked for often. */
export function useFirstSession(): FirstSessionState | undefined {
  const [outcome, setOutcome] = useState(readFirstRunOutcome);
  const { refresh } = useSharedSessionsController();
  const { sessions, status } = useSessions();
  const saved = status === "loading" ? [] : sessions.filter(wasTakenUp);
  const session = newestFirst(saved, movedAt)[0];
  const isAwaited = outcome !== undefined && status !== "loading" && !session;
  const look = async () => {
    await refresh();
    return null;
  };
  useScreenData(isAwaited ? look : undefined, "first-session", { pace: POLL_MS });
  if (!outcome) return undefined;
  const dismiss = () => {
    clearFirstRunOutcome();
    setOutcome(undefined);
  };
  return { outcome, session, dismiss };
}
