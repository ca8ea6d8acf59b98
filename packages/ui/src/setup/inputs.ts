import type { DetectedHarness } from "@quillmere/schema/bridge/machine.ts";
import type {
  EnabledRepository,
  EnablePlan,
  EnableProgress,
  RepositoryChoice,
  SuggestedRepository,
} from "@quillmere/schema/bridge/repositories.ts";
import type { TelemetryView } from "@quillmere/schema/bridge/telemetry.ts";
import type { LocalModelKey } from "@quillmere/schema/procedures/model-keys.ts";
import type { Outcome } from "../errors/outcome.ts";
import type { LocalKeyWrites } from "../settings/local-model-key.tsx";
import type { LocalWorkspaceChoices } from "./choices.ts";
import type { FirstRunStep } from "./steps.ts";

/** Suggested ones say how often they were worked in. */
export type PickedRepository = RepositoryChoice & Partial<SuggestedRepository>;

/** What setting up did, for Home. */
export interface FirstRunOutcome {
  /** The names of the repositories turned on. */
  repositories: string[];
  /** How many earlier sessions came in. */
  imported: number;
}

/** What the person answered on the way. It is kept, so that they may close the app at any step. */
export interface FirstRunAnswers {
  picked: PickedRepository[];
  /** By path; left out: no. */
  share: Record<string, boolean>;
  /** The Local workspace by path; left out: the one that its row starts on. */
  workspace: Record<string, string>;
  memory: "plan" | "key" | "later";
  history: boolean;
  /** This computer takes runs sent to it. */
  runHere: boolean;
  outcome: FirstRunOutcome;
}

export const NOTHING_TURNED_ON: FirstRunOutcome = { repositories: [], imported: 0 };

export const FIRST_ANSWERS: FirstRunAnswers = {
  picked: [],
  share: {},
  workspace: {},
  memory: "later",
  history: true,
  runHere: true,
  outcome: NOTHING_TURNED_ON,
};

/** What can be done with this computer's repositories. An older app lacks what is optional. */
export interface RepositorySetup {
  pick: () => Promise<RepositoryChoice[]>;
  suggest?: () => Promise<SuggestedRepository[]>;
  git?: () => Promise<GitStatus>;
  installGit?: () => Promise<void>;
  enabled?: () => Promise<EnabledRepository[]>;
  remove?: (path: string) => Promise<Outcome>;
  share?: (path: string, isShared: boolean) => Promise<Outcome>;
  enable: (
    plan: EnablePlan,
    onLine: (line: string) => void,
    onProgress?: (progress: EnableProgress) => void,
  ) => Promise<EnableAnswer>;
}

export interface GitStatus {
  installed: boolean;
  /** The system's own installer can be started from here. */
  canInstall: boolean;
}

/** `failed` is the path of the repository that stopped it, when one did. */
export type EnableAnswer = { ok: true } | { ok: false; message: string; failed?: string };

/** The sign-in as a step shows it. */
export interface SignInView {
  status: "idle" | "waiting" | "confirm" | "signed-in";
  /** The hosted workspace's name. */
  workspace?: string;
  account?: string;
  /** With "confirm": who this computer was using, and who the browser signed in. */
  current?: string;
  next?: string;
  /** Why the last try ended, in the background process's words. */
  refusal?: string;
}

export interface JoinedTeam {
  orgId: string;
  name: string;
}

/** The way of somebody who was invited to a Local team. */
export interface LocalTeamSetup {
  /** Who is signed in to the hosted service. */
  account?: string;
  signIn: () => Promise<Outcome>;
  /** Undefined while they are read, and while nobody is signed in. */
  invitations?: readonly { id: string; orgId: string; team: string }[];
  /** Why they could not be read. */
  problem?: string;
  /** The team joined here, or the one that this computer uses already. */
  joined?: JoinedTeam;
  accept: (id: string) => Promise<Outcome>;
  /** Undefined while it is read. */
  key?: TeamKeyNews;
  refreshKey: () => void;
  open: (orgId: string) => void;
}

export interface TeamKeyNews {
  isWaiting: boolean;
  /** One for each repository that can share. */
  lines: readonly { text: string; isWaiting: boolean }[];
}

/** Platforms that Local cannot run on, each with the sentence that says so. It runs on all today. */
const WITHOUT_LOCAL = new Map<string, string>();

export const localUnavailableOn = (platform: string): string | undefined =>
  WITHOUT_LOCAL.get(platform);

/** What the app around first run knows and can do. Each step takes its part of it. */
export interface FirstRunInputs {
  backend: "local" | "hosted";
  /** Where this computer's sessions go now. */
  machineBackend?: "local" | "hosted";
  localAvailable: boolean;
  /** Says that Local cannot run on this computer. */
  localUnavailable?: string;
  /** A hosted service is configured. */
  hostedAvailable: boolean;
  /** The system's word for itself. */
  platform: string;
  /** Undefined until they were read. */
  harnesses?: readonly DetectedHarness[];
  signIn: SignInView;
  /** Undefined until that is known. */
  teamSetup?: boolean;
  localTeam?: LocalTeamSetup;
  localWorkspaces?: LocalWorkspaceChoices;
  /** The id of the hosted workspace on show, for who belongs to several. */
  hostedWorkspace?: string;
  localKey?: LocalModelKey;
  keyWrites: LocalKeyWrites;
  repositories: RepositorySetup;
  telemetry?: TelemetryView;

  initialStep: FirstRunStep;
  initialAnswers: FirstRunAnswers;
  onStep: (step: FirstRunStep) => void;
  onAnswers: (answers: FirstRunAnswers) => void;
  onFinish: (outcome: FirstRunOutcome) => void;

  /** Shows Local in the window. */
  onChooseLocal: () => Promise<Outcome>;
  /** Shows the hosted service in the window. */
  onChooseHosted: () => void;
  onSetUpLocal: (onLine: (line: string) => void, options: { move: boolean }) => Promise<Outcome>;
  onSignIn: (options?: { chooseAccount: boolean }) => void;
  onCancelSignIn: () => void;
  onConfirmAccount: (keep: boolean) => void;
  onRefreshHarnesses: () => void;
  onHarnessSignIn: (harness: string) => Promise<Outcome>;
  onRunHere: (on: boolean) => void;
  onTelemetry: (on: boolean) => void;
  /** Opens a path of the web app in the browser. */
  onOpenWeb: (path: string) => void;
  onOpenExternal: (url: string) => void;
}
