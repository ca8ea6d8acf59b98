import type { TeammateLiveView } from "@quillmere/schema/bridge/teammates.ts";
import { ipcSentence } from "@quillmere/ui/errors/sentence.ts";
import { type LiveData, useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { localWorkspaceOrg, type ShellState } from "../../shared/shell-state.ts";
import { useBridge, useShell } from "../shell/shell-context.ts";

/** From one answer to the next question. */
const PACE_MS = 5_000;

const NOBODY: TeammateLiveView = { sessions: [], joinable: false, off: null, error: null };

export interface TeammatesLive {
  status: "loading" | "ready";
  view: TeammateLiveView;
}

/** Only Local knows of teammates' live sessions, and Personal is shared with nobody. */
export function hearsTeammates(state: ShellState): boolean {
  const isPersonal = state.localPerTeam && localWorkspaceOrg(state) === null;
  return state.backend === "local" && state.ready && !isPersonal;
}

/** The Local team that the window shows; null while all are one. */
export const teamInView = (state: ShellState) =>
  state.localPerTeam ? localWorkspaceOrg(state) : null;

/** Teammates' live sessions, kept fresh while `isOn`. */
export function useTeammatesLive(isOn: boolean): TeammatesLive {
  const { teammatesLive } = useBridge();
  const team = teamInView(useShell());
  const read: LiveData<TeammateLiveView> = useScreenData(
    isOn ? async () => keepSessions(read.data, await teammatesLive.list(team)) : undefined,
    `teammates-live:${team}`,
    { pace: PACE_MS },
  );
  const { value, error } = read.reading;
  if (error === undefined) return { status: value ? "ready" : "loading", view: value ?? NOBODY };
  return { status: "ready", view: { ...(value ?? NOBODY), error: ipcSentence(error) } };
}

/** An answer that only says what is wrong takes no rows away. */
function keepSessions(
  shown: TeammateLiveView | undefined,
  answer: TeammateLiveView,
): TeammateLiveView {
  const keeps = answer.error !== null && shown !== undefined && shown.sessions.length > 0;
  return keeps ? { ...shown, error: answer.error } : answer;
}
