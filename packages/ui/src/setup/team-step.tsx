import { PrimaryButton, SecondaryButton } from "../controls/button.tsx";
import type { FirstRunInputs } from "./inputs.ts";
import { SetupButtons, SetupFrame, SetupRow, SetupRows } from "./setup-frame.tsx";

const INTEGRATIONS = "/settings/integrations";
const PEOPLE = "/settings/people";

export interface TeamStepProps extends Pick<FirstRunInputs, "signIn" | "onOpenWeb"> {
  onContinue: () => void;
}

/** The first things to do with a new hosted workspace. None has to be done now. */
export function TeamStep({ signIn, onOpenWeb, onContinue }: TeamStepProps) {
  const workspace = signIn.workspace ?? "your workspace";
  const tasks = [
    {
      title: "Connect GitHub",
      line: "Lets agents in the cloud work on your repositories.",
      button: "Connect",
      path: INTEGRATIONS,
    },
    {
      title: "Connect Linear",
      line: "Brings your issues into Quillmere.",
      button: "Connect",
      path: INTEGRATIONS,
    },
    {
      title: "Invite teammates",
      line: `They get an email to join ${workspace}.`,
      button: "Invite",
      path: PEOPLE,
    },
  ];
  return (
    <SetupFrame
      step="team"
      title={`Set up ${workspace}`}
      lead="All optional. They open in your browser, and they stay in Settings."
    >
      <SetupRows>
        {tasks.map(({ title, line, button, path }) => (
          <SetupRow key={title} title={title} line={line}>
            <SecondaryButton size="small" aria-label={title} onClick={() => onOpenWeb(path)}>
              {button}
            </SecondaryButton>
          </SetupRow>
        ))}
      </SetupRows>
      <SetupButtons>
        <PrimaryButton size="setup" onClick={onContinue}>
          Continue
        </PrimaryButton>
      </SetupButtons>
    </SetupFrame>
  );
}
