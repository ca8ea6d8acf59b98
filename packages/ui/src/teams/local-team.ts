import type { LocalTeamInvitation, LocalTeamView } from "@quillmere/schema/bridge/teams.ts";
import type { Outcome } from "../errors/outcome.ts";
import { useScreenData } from "../live/use-screen-data.tsx";
import type { TeamKeyPort } from "./team-key-block.tsx";
import { useTeamActions } from "./use-team-actions.ts";

type Acted = Promise<Outcome<{ view: LocalTeamView; message: string }>>;

/** What the pages of a Local team ask of this computer. */
export interface LocalTeamPort extends TeamKeyPort {
  /** `isFresh`: after asking the service. Else what this computer's files say. */
  localTeam: (isFresh?: boolean) => Promise<LocalTeamView>;
  createLocalTeam: (name: string) => Acted;
  renameLocalTeam: (name: string) => Acted;
  useLocalTeam: (orgId: string) => Acted;
  inviteToLocalTeam: (email: string) => Acted;
  localTeamInvitations: () => Promise<Outcome<{ invitations: LocalTeamInvitation[] }>>;
  revokeLocalTeamInvitation: (id: string) => Acted;
}

/** The files change by what other windows and programs do, too. */
const FILES_MS = 5_000;

/** The Local team as it is now: what files say at once, and again once the service was asked. */
export function useTeamView(port: LocalTeamPort) {
  const files = useScreenData(() => port.localTeam(), "local-team", { pace: FILES_MS });
  const { reload } = files;
  const service = useScreenData(async () => {
    const view = await port.localTeam(true);
    void reload();
    return view;
  }, "local-team:fresh");
  const actions = useTeamActions();
  /** Answers the team after the action; undefined when it was refused. */
  const act = async (action: string, call: () => Acted) => {
    const outcome = await actions.act(action, async () => {
      const answer = await call();
      // What came of it and the new state show together.
      if (answer.ok) await reload();
      return answer;
    });
    return outcome.ok ? outcome.view : undefined;
  };
  return { ...actions, act, view: files.data ?? service.data };
}

export type TeamView = ReturnType<typeof useTeamView>;
