import { useEffect, useEffectEvent, useRef, useState } from "react";
import { Agents } from "./agents.tsx";
import { withJoinedTeam } from "./choices.ts";
import { ChoicesStep } from "./choices-step.tsx";
import { enablePlanOf } from "./enable-plan.ts";
import {
  type FirstRunAnswers,
  type FirstRunInputs,
  type FirstRunOutcome,
  NOTHING_TURNED_ON,
} from "./inputs.ts";
import { JoinTeam } from "./join-team.tsx";
import { JoinedTeamStep, TeamUnknown } from "./joined-team.tsx";
import { LocalSetUp } from "./local-set-up.tsx";
import { Repositories } from "./repositories.tsx";
import { SignIn } from "./sign-in.tsx";
import { afterBackend, type FirstRunStep, type StepFacts, stepByItself } from "./steps.ts";
import { TeamStep } from "./team-step.tsx";
import { TurningOn } from "./turning-on.tsx";
import { Welcome } from "./welcome.tsx";

/** Takes a new person from the first start to saved sessions, one step after the other. */
export function FirstRun({ now, ...inputs }: FirstRunInputs & { now: number }) {
  const { backend, localAvailable, localTeam, platform, onFinish } = inputs;
  const [step, setStep] = useState(inputs.initialStep);
  const [answers, setAnswers] = useState(inputs.initialAnswers);
  const go = (next: FirstRunStep) => {
    setStep(next);
    inputs.onStep(next);
  };
  const answer = (changes: Partial<FirstRunAnswers>) =>
    setAnswers((before) => ({ ...before, ...changes }));
  const keep = useEffectEvent(inputs.onAnswers);
  useEffect(() => keep(answers), [answers]);
  const goOn = () => go(afterBackend(inputs));

  const byItself = stepByItself(step, factsOf(inputs));
  const follow = useEffectEvent(go);
  useEffect(() => {
    if (byItself) follow(byItself);
  }, [byItself]);

  // A switch starts this screen over, which then has to find where it was.
  const lastChosen = useRef<"local" | "cloud">(undefined);
  const chooseLocal = async () => {
    if (!localAvailable) {
      go("local-setup");
      return { ok: true } as const;
    }
    lastChosen.current = "local";
    inputs.onStep("local-setup");
    const result = await inputs.onChooseLocal();
    if (lastChosen.current !== "local") return { ok: true } as const;
    if (result.ok) setStep("local-setup");
    else inputs.onStep("welcome");
    return result;
  };
  const chooseCloud = () => {
    const isOnLocal = backend === "local" || lastChosen.current === "local";
    lastChosen.current = "cloud";
    if (!isOnLocal) return go("sign-in");
    inputs.onStep("sign-in");
    inputs.onChooseHosted();
  };
  const end = (outcome: FirstRunOutcome) => {
    if (backend !== "local" || !localTeam?.joined) return onFinish(outcome);
    answer({ outcome });
    go("joined");
  };

  switch (step) {
    case "welcome":
      return <Welcome {...inputs} onLocal={chooseLocal} onCloud={chooseCloud} />;
    case "local-setup":
      return <LocalSetUp {...inputs} onBack={() => go("welcome")} />;
    case "join":
      return localTeam ? (
        <JoinTeam team={localTeam} platform={platform} onContinue={goOn} />
      ) : (
        <TeamUnknown step={step} onContinue={goOn} />
      );
    case "sign-in":
      return <SignIn {...inputs} onBack={() => go("welcome")} />;
    case "team":
      return <TeamStep {...inputs} onContinue={goOn} />;
    case "agents":
      return <Agents {...inputs} onContinue={() => go("repositories")} />;
    case "repositories":
      return (
        <Repositories
          {...inputs}
          now={now}
          picked={answers.picked}
          onPick={(change) =>
            setAnswers((before) => ({ ...before, picked: change(before.picked) }))
          }
          onContinue={() => go("choices")}
          onSkip={() => end(NOTHING_TURNED_ON)}
        />
      );
    case "choices":
      return (
        <ChoicesStep
          {...withTeam(inputs)}
          answers={answers}
          onAnswer={answer}
          onContinue={() => {
            if (backend === "hosted") inputs.onRunHere(answers.runHere);
            go("turning-on");
          }}
        />
      );
    case "turning-on":
      return (
        <TurningOn
          repositories={inputs.repositories}
          picked={answers.picked}
          plan={enablePlanOf(answers, withTeam(inputs))}
          finishLabel={localTeam?.joined ? "Continue" : "Open Home"}
          onFinish={end}
        />
      );
    case "joined":
      return localTeam?.joined ? (
        <JoinedTeamStep
          {...inputs}
          team={localTeam}
          joined={localTeam.joined}
          onDone={() => onFinish(answers.outcome)}
        />
      ) : (
        <TeamUnknown step={step} onContinue={() => onFinish(answers.outcome)} />
      );
  }
}

const withTeam = (inputs: FirstRunInputs): FirstRunInputs => ({
  ...inputs,
  localWorkspaces: withJoinedTeam(inputs.localWorkspaces, inputs.localTeam?.joined),
});

const factsOf = ({ signIn, localTeam, ...facts }: FirstRunInputs): StepFacts => ({
  backend: facts.backend,
  localAvailable: facts.localAvailable,
  harnesses: facts.harnesses,
  teamSetup: facts.teamSetup,
  isSignedIn: signIn.status === "signed-in",
  canJoinTeam: localTeam !== undefined,
  hasJoinedTeam: localTeam?.joined !== undefined,
  invitations: localTeam?.invitations?.length,
});
