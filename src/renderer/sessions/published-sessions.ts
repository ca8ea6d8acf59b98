import type { TeammateSessionList } from "@quillmere/schema/bridge/teammates.ts";
import type { PersonRow } from "@quillmere/schema/procedures/people.ts";
import { ipcSentence } from "@quillmere/ui/errors/sentence.ts";
import type { Pace } from "@quillmere/ui/live/pace.ts";
import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { type SharedWork, sharedWork, withSharedWork } from "@quillmere/ui/people/shared-work.ts";
import { useMemo } from "react";
import { useApi, useBridge, useShell } from "../shell/shell-context.ts";
import { hearsTeammates, useTeammatesLive } from "./teammates-live.ts";

/** The team's repositories are fetched for it. */
const PACE_MS = 300_000;
/** What is missing, such as a team key, may be on its way. */
const TROUBLED_PACE_MS = 60_000;

const pace: Pace<TeammateSessionList> = ({ value }, attention) =>
  attention === "focused" && value && value.problems.length > 0 ? TROUBLED_PACE_MS : PACE_MS;

const NOTHING: TeammateSessionList = { sessions: [], problems: [] };

export interface PublishedSessions {
  status: "loading" | "ready" | "error";
  view: TeammateSessionList;
  error: string | undefined;
  /** When the whole list came last, or first did not; never is the end of time. */
  readAt: number;
  reload: () => Promise<void>;
}

/** What teammates share through git. On Local the workspace's own list has none of it. */
export function usePublishedSessions(isWanted = true): PublishedSessions {
  const { teammates } = useBridge();
  const { backend, ready } = useShell();
  const isOn = isWanted && backend === "local" && ready;
  // What was fetched before is there at once; the whole list takes the network.
  const cached = useScreenData(
    isOn ? () => teammates.sessions("cached") : undefined,
    "teammates-published:cached",
  );
  const whole = useScreenData(
    isOn ? () => teammates.sessions() : undefined,
    "teammates-published",
    { pace },
  );
  const view = whole.data ?? cached.data;
  const { error, failingSince, readAt = Infinity } = whole.reading;
  const isRead = view !== undefined || !isOn;
  return {
    status: error === undefined ? (isRead ? "ready" : "loading") : "error",
    view: view ?? NOTHING,
    error: error === undefined ? undefined : ipcSentence(error),
    readAt: failingSince ?? readAt,
    reload: whole.reload,
  };
}

/** What teammates share through git, and what they run right now. */
export function useSharedWork(): readonly SharedWork[] {
  const published = usePublishedSessions().view.sessions;
  const live = useTeammatesLive(hearsTeammates(useShell())).view.sessions;
  return useMemo(() => sharedWork(published, live), [published, live]);
}

/** People with all their work that shows here, whoever was at work last first. */
export function useWithSharedWork(people: readonly PersonRow[]): readonly PersonRow[] {
  const api = useApi();
  const shared = useSharedWork();
  const { data: me } = useScreenData(() => api.query("principals.me"), "principals:me");
  return useMemo(
    () => withSharedWork(people, shared, me?.principalId),
    [people, shared, me?.principalId],
  );
}
