import type { Bridge } from "../../shared/bridge.ts";
import type { GateAsk } from "./gate-model.ts";

/** The ways to another backend or account. What came of each shows in the shell's state. */
export const gateAsks = ({
  shell,
}: Pick<Bridge, "shell">): Record<GateAsk, () => Promise<unknown>> => ({
  "sign-in": () => shell.signIn({ chooseAccount: true }),
  "cancel-sign-in": () => shell.cancelSignIn(),
  "show-hosted": () => shell.switchBackend("hosted"),
  "show-local": () => shell.switchBackend("local"),
  "switch-account": () => shell.confirmAccount(true),
  "keep-account": () => shell.confirmAccount(false),
});
