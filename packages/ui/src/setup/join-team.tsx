import { type ReactNode, useState } from "react";
import { PrimaryButton, QuietButton, SecondaryButton } from "../controls/button.tsx";
import { type Outcome, outcomeOf } from "../errors/outcome.ts";
import { computerWord } from "../format/computer-word.ts";
import { ProblemBox } from "../screen/problem-box.tsx";
import type { LocalTeamSetup } from "./inputs.ts";
import styles from "./setup-frame.module.css";
import { SetupButtons, SetupFrame } from "./setup-frame.tsx";

export interface JoinTeamProps {
  team: LocalTeamSetup;
  platform: string;
  onContinue: () => void;
}

/** Lets somebody who was invited to a Local team join it here, and everybody else go on. */
export function JoinTeam({ team, platform, onContinue }: JoinTeamProps) {
  const { account, invitations, signIn, accept } = team;
  const { busy, problem, run } = useOneAction();
  const skip = (
    <QuietButton size="setup" onClick={onContinue}>
      {account ? "Not now" : "Skip, I work alone"}
    </QuietButton>
  );
  if (!account) {
    return (
      <Step
        title="Were you invited to a team?"
        lead={`Sign in with the email address your invitation went to, and you can join the team here. Working alone? Skip this. Your work stays on this ${computerWord(platform)}, and you can join a team later on People.`}
        problem={problem && ["Signing in did not finish.", problem]}
      >
        <PrimaryButton
          size="setup"
          disabled={busy !== undefined}
          onClick={() => void run("sign-in", signIn)}
        >
          {busy === undefined ? "Sign in" : "Finish signing in in your browser"}
        </PrimaryButton>
        {skip}
      </Step>
    );
  }
  if (!invitations) {
    return (
      <Step title="Looking for your invitations" lead={`Signed in as ${account}.`}>
        {skip}
      </Step>
    );
  }
  const [first] = invitations;
  if (!first) {
    return (
      <Step
        title={`No invitations for ${account}`}
        lead={
          team.problem ??
          "Ask your team's admin to invite the address you signed in with. You can join from People when it arrives, or open the link in the email from Quillmere."
        }
      >
        <PrimaryButton size="setup" onClick={onContinue}>
          Continue
        </PrimaryButton>
      </Step>
    );
  }
  return (
    <Step
      title={`You're invited to ${first.team}`}
      lead="Join to work with your teammates on Local. They see you on People as soon as you join. Nothing of yours is shared until you choose a repository for the team."
      problem={problem && ["Quillmere could not join the team just now.", problem]}
    >
      {invitations.map((invitation) => {
        const Button = invitation === first ? PrimaryButton : SecondaryButton;
        const { id, team: name } = invitation;
        return (
          <Button
            key={id}
            size="setup"
            disabled={busy !== undefined}
            onClick={() => void run(id, () => accept(id))}
          >
            {busy === id ? `Joining ${name}` : `Join ${name}`}
          </Button>
        );
      })}
      {skip}
    </Step>
  );
}

interface StepProps {
  title: string;
  lead: string;
  /** What did not work, and why. */
  problem?: readonly [title: string, reason: string] | "";
  /** The buttons. */
  children: ReactNode;
}

const Step = ({ title, lead, problem, children }: StepProps) => (
  <SetupFrame step="join" title={title} lead={lead}>
    {problem && (
      <div className={styles.problem}>
        <ProblemBox title={problem[0]}>{problem[1]}</ProblemBox>
      </div>
    )}
    <SetupButtons>{children}</SetupButtons>
  </SetupFrame>
);

/** Runs one thing at a time, and keeps why the last one failed. */
function useOneAction() {
  const [busy, setBusy] = useState<string>();
  const [problem, setProblem] = useState<string>();
  const run = async (what: string, act: () => Promise<Outcome>) => {
    setBusy(what);
    setProblem(undefined);
    const result = await outcomeOf(act, "That did not finish. Try again.");
    setBusy(undefined);
    if (!result.ok) setProblem(result.message);
  };
  return { busy, problem, run };
}
