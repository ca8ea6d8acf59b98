import type { SignInView } from "./inputs.ts";

const OFFLINE = /could not reach|check your connection|fetch failed|ENOTFOUND|ECONNREFUSED/i;
const NO_WORKSPACE = /did not accept it|no workspace|not invited|invite only/i;

export type SignInProblem = "offline" | "no-workspace" | "other";

/** Two refusals have a screen of their own; the others only their sentence. */
export function signInProblem(refusal: string): SignInProblem {
  if (OFFLINE.test(refusal)) return "offline";
  return NO_WORKSPACE.test(refusal) ? "no-workspace" : "other";
}

/** What a button of the step does. */
type SignInAct = "sign-in" | "other-account" | "back" | "cancel" | "keep" | "drop";

interface SignInScreen {
  title: string;
  lead?: string;
  /** The refusal itself, where no title can say it better. */
  problem?: string;
  /** The first one is the main one, but while the browser has the word. */
  buttons: readonly (readonly [act: SignInAct, label: string, tone?: "primary" | "secondary"])[];
}

export function signInScreen(view: SignInView, computer: string): SignInScreen {
  const { status, refusal, account } = view;
  if (status === "confirm") {
    const before = view.current ? `This ${computer} was using ${view.current}. ` : "";
    return {
      title: `You are signed in as ${view.next ?? "another account"}`,
      lead: `${before}Is this the account you meant to use?`,
      buttons: [
        ["keep", "Use this account", "primary"],
        ["drop", "Use another account", "secondary"],
      ],
    };
  }
  if (refusal === undefined) return WAITING;
  switch (signInProblem(refusal)) {
    case "offline":
      return {
        title: "You are offline",
        lead: `Cloud needs a connection. Quillmere on this ${computer} does not.`,
        buttons: [
          ["sign-in", "Try again", "primary"],
          ["back", `Use this ${computer} instead`, "secondary"],
        ],
      };
    case "no-workspace":
      return {
        title: "You are signed in, but not in a workspace yet",
        lead: `${account ? `${account} has no workspace. ` : ""}Cloud is by invitation for now. Ask your team to invite this address, or use Quillmere on this ${computer} in the meantime.`,
        buttons: [
          ["back", `Use this ${computer} instead`, "primary"],
          ["other-account", "Use another account", "secondary"],
        ],
      };
    case "other":
      return {
        title: "Signing in did not finish",
        problem: refusal,
        buttons: [
          ["sign-in", "Try again", "primary"],
          ["back", "Go back"],
        ],
      };
  }
}

const WAITING: SignInScreen = {
  title: "Finish signing in in your browser",
  lead: "We opened your browser, where you choose your workspace or accept an invitation. This window moves on by itself when you are done.",
  buttons: [
    ["sign-in", "Open the browser again", "secondary"],
    ["cancel", "Cancel"],
  ],
};
