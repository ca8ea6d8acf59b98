import { QuietButton } from "@quillmere/ui/controls/button.tsx";
import { LogIn } from "lucide-react";
import { canOfferSignIn } from "../lib/account.ts";
import { useShell } from "../shell/shell-context.ts";
import { useSignIn } from "./sign-in.tsx";
import styles from "./title-bar.module.css";

/** Offers a sign-in while nobody is signed in. Local needs none, so it stays a quiet word. */
export function SignInControl() {
  const state = useShell();
  const { failure, start, cancel } = useSignIn();
  const isWaiting = state.auth.status === "signing-in";
  if (isWaiting && state.backend === "local") {
    return (
      <QuietButton
        className={styles.signIn}
        title="Finish in your browser, or cancel"
        testId="title-sign-in-cancel"
        onClick={cancel}
      >
        <span>Waiting for the browser</span>
      </QuietButton>
    );
  }
  // While Cloud shows, the main panel has the wait.
  if (isWaiting || !canOfferSignIn(state)) return null;
  return (
    <QuietButton
      className={styles.signIn}
      title={failure ?? "Sign in to your team's workspace"}
      testId="title-sign-in"
      onClick={() => start()}
    >
      <LogIn size={14} />
      <span>{failure ? "Sign-in failed, try again" : "Sign in"}</span>
    </QuietButton>
  );
}
