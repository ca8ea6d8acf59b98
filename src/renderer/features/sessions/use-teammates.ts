import type { PageNotice } from "@quillmere/ui/sessions/sessions-page.tsx";
import { type PublishedSessions, usePublishedSessions } from "../../sessions/published-sessions.ts";
import {
  hearsTeammates,
  type TeammatesLive,
  useTeammatesLive,
} from "../../sessions/teammates-live.ts";
import { useShell } from "../../shell/shell-context.ts";

const STALE_MS = 60_000;

/** How the reads of teammates' sessions stand on Local. */
export function useTeammates(isTeam: boolean) {
  const isHearing = hearsTeammates(useShell());
  const live = useTeammatesLive(isHearing);
  const published = usePublishedSessions();
  return {
    /** For who turns to the team: a list that was read a while ago is read anew. */
    refreshOld(clock = Date.now) {
      if (clock() - published.readAt > STALE_MS) void published.reload();
    },
    notices: isTeam ? [...liveNotices(live), ...publishedNotices(published)] : [],
  };
}

/** A team layer that is off is no error. */
function liveNotices({ view }: TeammatesLive): PageNotice[] {
  if (view.off !== null || view.error === null) return [];
  if (view.sessions.length === 0) {
    const text = `Could not reach Quillmere Local: ${view.error}`;
    return [{ id: "live-error", tone: "alert", text }];
  }
  const text =
    "Could not reach Quillmere Local just now, so teammates' live sessions may be out of date.";
  return [{ id: "live-stale", text }];
}

function publishedNotices({ status, view, error, reload }: PublishedSessions): PageNotice[] {
  const problems = view.problems.map((problem) => ({
    id: `problem-${problem.repo}`,
    text: `${shortRepo(problem.repo)}: ${problem.error}`,
  }));
  if (status === "ready") return problems;
  if (status === "loading") {
    const text = "Reading your team's repositories for their shared sessions.";
    return [{ id: "published-loading", text }, ...problems];
  }
  const text = `Could not read teammates' shared sessions${error ? `: ${error}` : "."}`;
  const action = { label: "Try again", onClick: () => void reload() };
  return [{ id: "published-error", tone: "alert", text, action }, ...problems];
}

/** "owner/name" of a longer address. */
function shortRepo(repo: string): string {
  const parts = repo.split("/").filter((part) => part !== "");
  return parts.length >= 3 ? parts.slice(-2).join("/") : repo;
}
