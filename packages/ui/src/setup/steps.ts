import type { DetectedHarness } from "@quillmere/schema/bridge/machine.ts";
import { anyAgentReady } from "./choices.ts";

/** The steps of first run, by the names under which a window remembers them. */
export const STEPS = [
  "welcome",
  "local-setup",
  "join",
  "sign-in",
  "team",
  "agents",
  "repositories",
  "choices",
  "turning-on",
  "joined",
] as const;

export type FirstRunStep = (typeof STEPS)[number];

/** How many of the five bars are reached. A step that is left out leaves no gap. */
export const STOPS: Record<FirstRunStep, number> = {
  welcome: 1,
  "local-setup": 2,
  join: 2,
  "sign-in": 2,
  team: 3,
  agents: 2,
  repositories: 3,
  choices: 4,
  "turning-on": 5,
  joined: 5,
};

/** What decides which step comes next. */
export interface StepFacts {
  backend: "local" | "hosted";
  localAvailable: boolean;
  isSignedIn: boolean;
  /** Whether the hosted workspace still has to be set up; undefined until that is known. */
  teamSetup: boolean | undefined;
  /** Undefined until they were read. */
  harnesses: readonly DetectedHarness[] | undefined;
  /** An invitation to a Local team can be taken here. */
  canJoinTeam: boolean;
  hasJoinedTeam: boolean;
  /** Undefined until they were read. */
  invitations: number | undefined;
}

/** Whose agents save already need no step about them. */
export const afterBackend = ({ harnesses }: Partial<StepFacts>): FirstRunStep =>
  anyAgentReady(harnesses) ? "repositories" : "agents";

/** Where a step leads without a click, once its work is done. */
export function stepByItself(step: FirstRunStep, facts: StepFacts): FirstRunStep | undefined {
  const { backend, harnesses, teamSetup } = facts;
  if (step === "local-setup" && backend === "local" && facts.localAvailable && harnesses) {
    return facts.canJoinTeam ? "join" : afterBackend(facts);
  }
  const isOnTeam = step === "join" && facts.hasJoinedTeam && facts.invitations === 0;
  if (isOnTeam && harnesses) return afterBackend(facts);
  const isIn = step === "sign-in" && backend === "hosted" && facts.isSignedIn;
  if (isIn && harnesses && teamSetup !== undefined) return teamSetup ? "team" : afterBackend(facts);
  return undefined;
}
