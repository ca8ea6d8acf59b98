import { hearsTeammates, useTeammatesLive } from "../../sessions/teammates-live.ts";
import { useNavigate, useShell } from "../../shell/shell-context.ts";

export interface SessionPeople {
  meId: string | undefined;
  starterId: string | undefined;
}

/** Opens the session on the laptop of the teammate who runs it now; undefined when nobody does. */
export function useJoinSession(
  sessionId: string,
  { meId, starterId }: SessionPeople,
): (() => void) | undefined {
  const shell = useShell();
  const navigate = useNavigate();
  const isTheirs = meId !== undefined && starterId !== undefined && starterId !== meId;
  const { view } = useTeammatesLive(isTheirs && hearsTeammates(shell));
  const live = view.sessions.find((row) => row.sessionId === sessionId && row.state === "live");
  if (!view.joinable || !live) return undefined;
  return () => navigate.open({ kind: "shared-session", id: sessionId, owner: live.person.id });
}
