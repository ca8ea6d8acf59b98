import { canSwitchTo, type ShellState, type ShellUser } from "../../shared/shell-state.ts";

/** A sentence whose parts may be code or stand out. */
export type Words = readonly (string | { code: string } | { strong: string })[];

export const wordsText = (words: Words): string =>
  words.flatMap((part) => (typeof part === "string" ? part : Object.values(part))).join("");

/** What a button asks the background process for. */
export type GateAsk =
  "sign-in" | "cancel-sign-in" | "show-hosted" | "show-local" | "switch-account" | "keep-account";

export interface GateButton {
  ask: GateAsk;
  label: string;
  isMain?: boolean;
  testId?: string;
}

export interface GateView {
  testId: string;
  title: string;
  line: Words;
  /** Why the person was signed out. */
  alert?: string;
  buttons: readonly GateButton[];
}

/** What stands in the main panel while its workspace is out of reach: why, and the ways out. */
export function gateView(state: ShellState): GateView {
  const { auth, backend, apiUrl } = state;
  if (auth.status === "confirm-account") return confirmAccount(auth.current, auth.next);
  if (backend === "local") return noLocal(canSwitchTo("hosted", state));
  if (!apiUrl) return NO_API;
  if (auth.status === "signing-in") return SIGNING_IN;
  return {
    testId: "gate-sign-in",
    title: "Sign in to Quillmere",
    line: [
      `Your browser opens to sign in to ${hostOf(apiUrl)}. The quillmere command on this computer uses the same sign-in.`,
    ],
    alert: auth.status === "signed-out" ? auth.reason : undefined,
    buttons: [
      { ask: "sign-in", label: "Sign in with your browser", isMain: true, testId: "sign-in" },
      ...(canSwitchTo("local", state)
        ? [{ ask: "show-local", label: "Use this device instead" } as const]
        : []),
    ],
  };
}

const NO_API: GateView = {
  testId: "gate-no-api",
  title: "No Quillmere to connect to",
  line: [
    "This build has no API configured. Set QUILLMERE_API_URL, or sign in once with ",
    { code: "quillmere login --api <url>" },
    ".",
  ],
  buttons: [],
};

const SIGNING_IN: GateView = {
  testId: "gate-sign-in",
  title: "Finish signing in in your browser",
  line: [
    "A browser tab opened to sign you in. Pick the account you want, then come back here. Signing in with quillmere login in a terminal works too.",
  ],
  buttons: [
    { ask: "sign-in", label: "Open the browser again", isMain: true, testId: "sign-in-again" },
    { ask: "cancel-sign-in", label: "Cancel", testId: "sign-in-cancel" },
  ],
};

const noLocal = (hasHosted: boolean): GateView => ({
  testId: "gate-local",
  title: "Quillmere Local is not set up here",
  line: [
    "Local keeps your sessions and memory on this device. To set it up, run ",
    { code: "quillmere enable --local" },
    " in a terminal, and this window picks it up.",
  ],
  buttons: hasHosted ? [{ ask: "show-hosted", label: "Use a hosted workspace" }] : [],
});

/** The browser signed somebody else in. Nothing is replaced before the person chooses. */
const confirmAccount = (current: ShellUser, next: ShellUser): GateView => ({
  testId: "gate-confirm-account",
  title: "Use a different account on this Mac?",
  line: [
    "Your browser signed in as ",
    { strong: whoLine(next) },
    ". This Mac is signed in as ",
    { strong: whoLine(current) },
    ", and the quillmere command here uses the same sign-in.",
  ],
  buttons: [
    {
      ask: "switch-account",
      label: `Switch to ${next.name || next.email || "this account"}`,
      isMain: true,
      testId: "confirm-account-switch",
    },
    {
      ask: "keep-account",
      label: `Keep ${current.name || current.email || "the current account"}`,
      testId: "confirm-account-keep",
    },
  ],
});

/** "Ada Moreno (ada@example.com)", or what is known of it. */
export function whoLine({ id, name, email }: ShellUser): string {
  if (name && email && name !== email) return `${name} (${email})`;
  return name || email || id;
}

/** The host of an address with its port; a text that is no address stays as it is. */
export const hostOf = (url: string): string => URL.parse(url)?.host || url;
