import { ipcSentence } from "@quillmere/ui/errors/sentence.ts";
import { createContext, type ReactNode, useContext, useMemo, useRef, useState } from "react";
import type { ActionResult } from "../../shared/channels.ts";
import { quietly } from "../lib/quietly.ts";
import { useBridge } from "../shell/shell-context.ts";

export interface SignIn {
  /** Why the last try failed; a cancelled one did not. */
  failure: string | undefined;
  start: (options?: { chooseAccount: boolean }) => void;
  cancel: () => void;
}

const SignInContext = createContext<SignIn | null>(null);

/** One sign-in for the whole frame: the title bar says how it went, wherever it was started. */
export function SignInProvider({ children }: { children: ReactNode }) {
  const { shell } = useBridge();
  const [failure, setFailure] = useState<string>();
  const tries = useRef(0);
  const signIn = useMemo(() => {
    const start: SignIn["start"] = async (options) => {
      const own = ++tries.current;
      setFailure(undefined);
      const result = await shell.signIn(options).catch(refusal);
      // A cancelled or newer try has made this answer old.
      if (own === tries.current && !result.ok) setFailure(result.message);
    };
    const cancel = () => {
      tries.current += 1;
      quietly(shell.cancelSignIn());
    };
    return { failure, start, cancel };
  }, [shell, failure]);
  return <SignInContext value={signIn}>{children}</SignInContext>;
}

const refusal = (failure: unknown): ActionResult => ({
  ok: false,
  message: ipcSentence(failure, "The sign-in did not start."),
});

export function useSignIn(): SignIn {
  const signIn = useContext(SignInContext);
  if (!signIn) throw new Error("useSignIn must be used inside <SignInProvider>.");
  return signIn;
}
