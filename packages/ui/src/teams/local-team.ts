import type { LocalTeamInvitation, LocalTeamView } from "@quillmere/schema/bridge/teams.ts";
import { useState } from "react";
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

/** The Local team as it is now: what files say at once, then what the service says, then each change. */
export function useTeamView(port: LocalTeamPort) {
  const quick = useScreenData(() => port.localTeam(), "local-team");
  const fresh = useScreenData(() => port.localTeam(true), "local-team:fresh");
  const [changed, setChanged] = useState<LocalTeamView>();
  const actions = useTeamActions();
  /** Answers the team after the action; undefined when it was refused. */
  const act = async (action: string, call: () => Acted) => {
    const outcome = await actions.act(action, call);
    if (!outcome.ok) return undefined;
    setChanged(outcome.view);
    return outcome.view;
  };
  return { ...actions, act, view: changed ?? fresh.data ?? quick.data };
}

export type TeamView = ReturnType<typeof useTeamView>;
