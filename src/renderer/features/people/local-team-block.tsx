import { PrimaryButton } from "@quillmere/ui/controls/button.tsx";
import { LocalTeamCard } from "@quillmere/ui/teams/local-team-card.tsx";
import { localTeamNameWarning } from "../../../shared/local-team-name.ts";
import { useSignIn } from "../../frame/sign-in.tsx";
import { accountOf, canOfferSignIn } from "../../lib/account.ts";
import { quietly } from "../../lib/quietly.ts";
import { useBridge, useNavigate, useShell } from "../../shell/shell-context.ts";
import { hostedTeamName } from "../../workspace/hosted-workspaces.ts";
import { perTeamMode } from "../../workspace/local-workspaces.ts";

/** The Local team, for whoever is signed in: without a sign-in there is none. */
export function LocalTeamBlock() {
  const bridge = useBridge();
  const state = useShell();
  const navigate = useNavigate();
  const signIn = useSignIn();
  if (!accountOf(state)) {
    return (
      <div>
        <p>A team on Local needs a sign-in to Quillmere. Sign in, then make a team or join one.</p>
        {canOfferSignIn(state) && (
          <PrimaryButton onClick={() => signIn.start()}>Sign in</PrimaryButton>
        )}
      </div>
    );
  }
  return (
    <LocalTeamCard
      port={bridge.team}
      isPerTeam={perTeamMode(state)}
      hostedName={hostedTeamName(state)}
      warningFor={(name) =>
        localTeamNameWarning(
          name,
          state.hostedWorkspaces.map((workspace) => workspace.name),
        )
      }
      onOpenTeam={(orgId) => quietly(bridge.shell.switchLocalWorkspace(orgId))}
      onOpenExternal={(url) => quietly(bridge.openExternal(url))}
      onChooseRepositories={() => navigate({ kind: "settings", section: "this-mac" })}
    />
  );
}
