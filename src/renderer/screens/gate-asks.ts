import { useSignIn } from "../frame/sign-in.tsx";
import { useBridge } from "../shell/shell-context.ts";
import type { GateAsk } from "./gate-model.ts";

/** The ways to another backend or account. What came of each shows in the shell's state. */
export function useGateAsks(): Record<GateAsk, () => Promise<unknown>> {
  const { shell } = useBridge();
  const signIn = useSignIn();
  return {
    "sign-in": async () => signIn.start({ chooseAccount: true }),
    "cancel-sign-in": async () => signIn.cancel(),
    "show-hosted": () => shell.switchBackend("hosted"),
    "show-local": () => shell.switchBackend("local"),
    "switch-account": () => shell.confirmAccount(true),
    "keep-account": () => shell.confirmAccount(false),
  };
}
