import { EARLY_ACCESS_URL } from "@quillmere/schema/docs-site.ts";
import { PrimaryButton, SecondaryButton } from "@quillmere/ui/controls/button.tsx";
import { TextButton } from "@quillmere/ui/controls/button-link.tsx";
import { ReadingPage } from "@quillmere/ui/screen/reading-page.tsx";
import { ScreenHeader } from "@quillmere/ui/screen/screen-header.tsx";
import { JoinSteps } from "@quillmere/ui/teams/join-steps.tsx";
import { LocalChecklist } from "@quillmere/ui/teams/local-checklist.tsx";
import { LocalInviteBox } from "@quillmere/ui/teams/local-invite-box.tsx";
import { useTeamView } from "@quillmere/ui/teams/local-team.ts";
import { TeamGuideLink } from "@quillmere/ui/teams/local-team-card.tsx";
import { NumberedStep } from "@quillmere/ui/teams/numbered-step.tsx";
import { SaidLine } from "@quillmere/ui/teams/said-line.tsx";
import { TeamKeyBlock } from "@quillmere/ui/teams/team-key-block.tsx";
import { TeamNameForm } from "@quillmere/ui/teams/team-name-form.tsx";
import { localTeamNameWarning } from "../../../shared/local-team-name.ts";
import { useSignIn } from "../../frame/sign-in.tsx";
import { accountOf, canOfferSignIn } from "../../lib/account.ts";
import { goOnAt } from "../../lib/go-on.ts";
import { useLocalSettings } from "../../lib/local-settings.ts";
import { quietly } from "../../lib/quietly.ts";
import { useLocalChecklist } from "../../lib/use-local-checklist.ts";
import {
  useBridge,
  useHasLeft,
  useNavigate,
  useRoute,
  useShell,
  useTabTitle,
} from "../../shell/shell-context.ts";
import { perTeamMode } from "../../workspace/local-workspaces.ts";

const TITLE = "Make a team";

/** Leads the one who founds a Local team from a name to the first teammate. */
export default function MakeTeamScreen() {
  const { openExternal } = useBridge();
  const { available, backend } = useShell();
  const openGuide = (url: string) => quietly(openExternal(url));
  useTabTitle({ title: TITLE });
  return (
    <ReadingPage header={<ScreenHeader place="teams" title={TITLE} />}>
      {available.local || backend === "local" ? (
        <Steps onOpenExternal={openGuide} />
      ) : (
        <p>
          Teams on Local need Quillmere Local, which this computer does not run. Invite your
          teammates to your hosted workspace on People instead.
        </p>
      )}
      <TeamGuideLink onOpenExternal={openGuide} />
    </ReadingPage>
  );
}

/** The team's own workspace goes on with these steps. */
const goOnIn = (orgId: string) =>
  goOnAt({ route: { kind: "make-team", team: orgId }, workspace: orgId });

function Steps({ onOpenExternal }: { onOpenExternal: (url: string) => void }) {
  const { team: port, shell } = useBridge();
  const navigate = useNavigate();
  const hasLeft = useHasLeft();
  const route = useRoute();
  const state = useShell();
  const signIn = useSignIn();
  const isSignedIn = accountOf(state) !== null;
  const team = useTeamView(port);
  const { view, busy, said, act } = team;
  const checklist = useLocalChecklist();
  const madeId = route.kind === "make-team" ? route.team : undefined;
  const isShown = madeId !== undefined && view?.team?.orgId === madeId;
  const listed = view?.teams.find(({ orgId }) => orgId === madeId)?.name;
  const name = listed ?? (isShown ? view?.team?.name : undefined);
  const saidOf = (...actions: string[]) => (
    <SaidLine said={said && actions.includes(said.action) ? said : undefined} />
  );
  const openSettings = useLocalSettings();

  const create = async (typed: string) => {
    const made = await act("create", () => port.createLocalTeam(typed));
    if (made?.team && !hasLeft()) goOnIn(made.team.orgId);
    return made !== undefined;
  };
  // Which steps are done is known as soon as this computer's files are read.
  if (madeId && !view) return null;
  return (
    <>
      <p>
        A team on Local works from each person's own computer. Sessions, memories and issues travel
        between you through each repository's git remote, encrypted with a key only your team holds.
        You do this once, as the team's admin.
      </p>
      <ol>
        <NumberedStep number={1} title="Sign in" isDone={isSignedIn}>
          <p>
            A team needs to know who is on it, so it needs a sign-in. Your work still stays on this
            computer.
          </p>
          {canOfferSignIn(state) && (
            <>
              <PrimaryButton onClick={() => signIn.start()}>Sign in</PrimaryButton>
              <TextButton quiet onClick={() => onOpenExternal(EARLY_ACCESS_URL)}>
                No account yet? Sign up for early access
              </TextButton>
            </>
          )}
        </NumberedStep>
        <NumberedStep number={2} title="Name your team" isDone={name !== undefined}>
          {name ? (
            <p>
              You made {name} and are its admin. You can rename it any time from the workspace menu.
            </p>
          ) : (
            <>
              <p>
                Pick a name your teammates will recognize. If you also have a hosted workspace, use
                a different name, so nobody picks the wrong one.
              </p>
              {isSignedIn && (
                <TeamNameForm
                  busy={busy}
                  warningFor={(typed) =>
                    localTeamNameWarning(
                      typed,
                      state.hostedWorkspaces.map((workspace) => workspace.name),
                    )
                  }
                  onCreate={create}
                />
              )}
            </>
          )}
          {saidOf("create")}
        </NumberedStep>
        <NumberedStep number={3} title="Invite your teammates">
          <p>
            Use the email address each person signs in with. They get an email from Quillmere, and
            show on People as Invited until they join.
          </p>
          {name && isShown && <LocalInviteBox to={name} port={port} team={team} />}
          {name && madeId && !isShown && (
            <SecondaryButton
              onClick={() => quietly(shell.switchLocalWorkspace(madeId).then(() => goOnIn(madeId)))}
            >
              Open {name} to invite people
            </SecondaryButton>
          )}
          {saidOf("invite", "revoke")}
        </NumberedStep>
        <NumberedStep number={4} title="Turn Quillmere on in the repository you will share first">
          {name ? (
            <>
              <p>
                {perTeamMode(state)
                  ? `Tick ${name} for the repository you will share first. It needs a git remote: that is how your work reaches your teammates.`
                  : `${name} is empty until a repository is added to it. Tick ${name} for a repository below. The first tick asks you to confirm first, because it gives each team its own workspace on this Mac for good.`}
              </p>
              <LocalChecklist {...checklist} focus={madeId} onAddRepository={openSettings} />
            </>
          ) : (
            <>
              <p>
                Add it in Settings, This Mac, under this team. It needs a git remote: that is how
                your work reaches your teammates.
              </p>
              <SecondaryButton onClick={openSettings}>Open Settings, This Mac</SecondaryButton>
            </>
          )}
        </NumberedStep>
        <NumberedStep number={5} title="Share first">
          <p>
            Work in that repository with your agent as usual. When a session ends, what it shares is
            published, and the team key is made on this computer at that first share. There is
            nothing to create or copy. Your teammates' computers get the key from yours while both
            are online, end to end encrypted.
          </p>
          {name && isShown && <TeamKeyBlock port={port} onChooseRepositories={openSettings} />}
        </NumberedStep>
        <NumberedStep number={6} title="Send each teammate the join steps">
          <p>
            The invitation email has the link. These are the steps after it, ready to paste into a
            message.
          </p>
          <JoinSteps team={name ?? "our team"} />
        </NumberedStep>
      </ol>
      <p>
        You know it worked when your teammates show on People as Joined, then Connected once they
        sign in, then Sharing once their work reaches this computer.
      </p>
      <SecondaryButton onClick={() => navigate({ kind: "people" })}>Open People</SecondaryButton>
    </>
  );
}
