import { useEffect, useEffectEvent } from "react";
import { PrimaryButton, QuietButton, SecondaryButton } from "../controls/button.tsx";
import { computerWord } from "../format/computer-word.ts";
import { ProblemBox } from "../screen/problem-box.tsx";
import type { FirstRunInputs } from "./inputs.ts";
import styles from "./setup-frame.module.css";
import { SetupButtons, SetupFrame } from "./setup-frame.tsx";
import { signInScreen } from "./sign-in-words.ts";

export interface SignInProps
  extends Pick<
    FirstRunInputs,
    "backend" | "signIn" | "platform" | "onSignIn" | "onCancelSignIn" | "onConfirmAccount"
  > {
  onBack: () => void;
}

const BUTTONS = { primary: PrimaryButton, secondary: SecondaryButton };

/** Follows a sign-in that runs in the browser. The step after it comes by itself. */
export function SignIn(props: SignInProps) {
  const { backend, signIn, platform, onSignIn, onCancelSignIn, onConfirmAccount, onBack } = props;
  const { title, lead, problem, buttons } = signInScreen(signIn, computerWord(platform));
  // While the window still shows Local, it starts over with the hosted service in a moment.
  const begin = useEffectEvent(() => {
    const isIdle = signIn.status === "idle" && signIn.refusal === undefined;
    if (isIdle && backend === "hosted") onSignIn();
  });
  useEffect(() => begin(), []);
  const acts = {
    "sign-in": () => onSignIn(),
    "other-account": () => onSignIn({ chooseAccount: true }),
    back: onBack,
    cancel: () => {
      onCancelSignIn();
      onBack();
    },
    keep: () => onConfirmAccount(true),
    drop: () => onConfirmAccount(false),
  };
  return (
    <SetupFrame step="sign-in" title={title} lead={lead}>
      {problem && (
        <div className={styles.problem}>
          <ProblemBox title={problem} />
        </div>
      )}
      <SetupButtons>
        {buttons.map(([act, label, tone]) => {
          const Button = tone ? BUTTONS[tone] : QuietButton;
          return (
            <Button key={act} size="setup" onClick={acts[act]}>
              {label}
            </Button>
          );
        })}
      </SetupButtons>
    </SetupFrame>
  );
}
